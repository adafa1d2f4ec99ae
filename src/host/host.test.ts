/*
 * Runs a real host on a loopback port and speaks to it as pages, strangers and other programs
 * would. Most tests follow one path: enter asks for the lease with the secret of the door, connect
 * opens the bridge with the key of that lease, and the bridge's remotes then call the host. Much
 * of what is checked is the change from one window to the next: what the old one loses, what the
 * host does in between, and what must not hold up the new one. The hosts share one port, so the
 * tests have to run one after another.
 */
import { execFile, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { closeSync, openSync } from "node:fs";
import { readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { request as ask, createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { promisify } from "node:util";
import { expect, onTestFinished, test, vi } from "vitest";
import { WebSocket } from "ws";
import { build } from "#build";
import { BridgeEnd } from "#platform/bridge/bridge-end.ts";
import type { Browser, Hold } from "#platform/bridge/surface.ts";
import {
  type Admission,
  bridgeProtocol,
  calledBack,
  type Insistence,
  pack,
  takenOver,
  unpack,
} from "#platform/bridge/wire.ts";
import { openEventLog } from "#platform/node/event-log.ts";
import { programFolder } from "#platform/node/threads/thread.ts";
import type { BackupFolders, DeepLinks, Files, Remote, Secrets, Tasks } from "#platform/platform.ts";
import type { EventLog } from "#storage/event-log.ts";
import { Desktop } from "#test/desktop.ts";
import { Disk } from "#test/disk.ts";
import { emptyFolder } from "#test/folder.ts";
import { parseRange } from "./byte-ranges.ts";
import { Host, type HostOptions } from "./host.ts";
import { OwnWindow, show } from "./window.ts";

/**
 * Has the system choose a free port, and gives it up again before any host takes it. The number is
 * needed early, since it is part of the origin and of the Host header.
 */
const port = await new Promise<number>((resolve) => {
  const server = createServer().listen(0, "localhost", () => {
    const { port } = server.address() as AddressInfo;
    server.close(() => resolve(port));
  });
});

/**
 * The host is stopped after each test, which also frees the port for the next one. Unless a test
 * gives its own runTask, tasks that fall due succeed at once and do nothing.
 */
async function start(runTask: HostOptions["runTask"] = async () => {}) {
  const folder = await emptyFolder();
  const eventLog = await openEventLog(folder, build);
  const host = await Host.start({ folder, eventLog, build, port, dev: false, runTask });
  onTestFinished(() => host.stop());
  return { folder, host, eventLog, ...client(host) };
}

/** Speaks to the host as a page does, or as somebody who would like to be one. */
function client({ door }: Host) {
  // Sends just what it is told, apart from the right Host header, which a test can override. No
  // Origin is added, so a request without one can be tried too. Every status resolves; only a
  // broken connection rejects.
  const send = (
    path: string,
    how: { method?: string; body?: unknown; headers?: Record<string, string> } = {},
  ) =>
    new Promise<{ status: number; text: string; headers: Record<string, unknown> }>((resolve, reject) => {
      const { method = "POST", body, headers } = how;
      const asked = ask({
        port,
        host: "127.0.0.1",
        path,
        method,
        headers: { host: `localhost:${port}`, ...headers },
      });
      asked.on("error", reject).on("response", async (answer) => {
        // Latin-1 gives one character for each byte, so no content can fail to decode.
        const text = Buffer.concat(await answer.toArray()).toString("latin1");
        resolve({ status: answer.statusCode ?? 0, text, headers: answer.headers });
      });
      asked.end(typeof body === "string" ? body : body && JSON.stringify(body));
    });
  const origin = door.origin;
  // Without a word of insistence the host may refuse while another window is there. The answer
  // then has no key, and tells instead why or what would be lost.
  const enter = async (insists?: Insistence): Promise<Admission> => {
    const { text } = await send("/lease", {
      body: { insists },
      headers: { origin, authorization: `Bearer ${door.secret}` },
    });
    return JSON.parse(text);
  };
  // The key travels as a second subprotocol next to the bridge's own name. A refused key makes the
  // promise reject with the HTTP status in its message, and `closed` later gives the code with
  // which the socket ended.
  const connect = async ({ key }: Admission) => {
    const socket = new WebSocket(`ws://localhost:${port}/bridge`, [bridgeProtocol, key], { origin });
    const bridge = new BridgeEnd((frame) => socket.send(pack(frame)), console.error);
    socket.on("message", (data: Buffer) => bridge.receive(unpack(data)));
    await new Promise((resolve, reject) => socket.once("open", resolve).once("error", reject));
    const closed = new Promise<number>((resolve) => {
      socket.once("close", (code) => {
        bridge.end();
        resolve(code);
      });
    });
    return { bridge, socket, closed };
  };
  return { send, enter, connect, origin };
}

test("strangers get the empty page and nothing else", async () => {
  const { host, send, enter, connect, origin } = await start();
  const ticket = host.door.newAddress().split("#")[1];
  const bearer = { authorization: `Bearer ${host.door.secret}` };
  const admission = await enter();
  // The file with the key to the secrets is the one that a stranger would want most.
  const file = `/file?path=${encodeURIComponent(`${admission.facts.files?.support}/secrets.key`)}`;

  const strangers = {
    "another site": send("/enter", { body: { ticket }, headers: { origin: "https://evil.example" } }),
    "no site at all": send("/enter", { body: { ticket } }),
    "a name that points here": send("/", { method: "GET", headers: { host: "evil.example" } }),
    "a page without the secret": send("/lease", { body: {}, headers: { origin } }),
    "the secret in place of the lease's key": send(file, { method: "GET", headers: bearer }),
    "a plain read of a file": send(file, { method: "GET" }),
    "a guessed picture": send("/shown/x", { method: "GET" }),
    "a wrong ticket": send("/enter", { body: { ticket: "x" }, headers: { origin } }),
  };
  const answers = await Promise.all(Object.values(strangers));
  // A wrong or absent origin and a foreign host name give 403, before any ticket or secret counts.
  // A missing or wrong proof gives 401, and an address that was never handed out 404.
  expect(Object.keys(strangers).map((who, index) => [who, answers[index]?.status])).toEqual([
    ["another site", 403],
    ["no site at all", 403],
    ["a name that points here", 403],
    ["a page without the secret", 401],
    ["the secret in place of the lease's key", 401],
    ["a plain read of a file", 401],
    ["a guessed picture", 404],
    ["a wrong ticket", 401],
  ]);
  await expect(connect({ ...admission, key: "x" })).rejects.toThrow("401");

  const page = await send("/", { method: "GET" });
  expect(page.headers["content-security-policy"]).toMatch(
    /^default-src 'none'; script-src 'self' 'wasm-unsafe-eval';/,
  );
  // Two of the strangers have already shown this very ticket. That it still works once here proves
  // that a refusal by origin doesn't use it up.
  const enters = () => send("/enter", { body: { ticket }, headers: { origin } });
  expect([(await enters()).status, (await enters()).status]).toEqual([200, 401]);
});

/** The program is started in a terminal, with a browser that is open for so many seconds. */
async function startInTerminal(browserLasts: number) {
  // A script that only sleeps stands in for the browser, so no page comes in unless the test lets
  // one in. DISPLAY is set so that a desktop seems to be there.
  const started = await start();
  const browser = join(started.folder, "browser");
  await writeFile(browser, `#!/bin/sh\nexec sleep ${browserLasts}\n`, { mode: 0o700 });
  vi.stubEnv("VELMURA_BROWSER", browser);
  vi.stubEnv("DISPLAY", ":99");
  const said = vi.spyOn(console, "log").mockReturnValue();
  const window = new OwnWindow(started.folder, "now", () => {});
  onTestFinished(async () => {
    await window.close();
    vi.unstubAllEnvs();
    said.mockRestore();
  });
  // Not awaited here, because the tests have to act as the page while the window is still being
  // opened.
  return { ...started, said, shown: window.begin(started.host) };
}

test("whoever has started it in a terminal reads that its window is open, and what ends it", async () => {
  const { enter, connect, said } = await startInTerminal(60);
  const admission = await enter();
  // The lease alone isn't a window yet. The message has to wait until the page has connected.
  expect(said).not.toHaveBeenCalled();
  await connect(admission);
  await expect
    .poll(() => said.mock.calls)
    .toEqual([["Velmura is open. Close its window or press Ctrl+C to end it."]]);
});

test("whoever has to open the address by themselves doesn't read that closing it ends the program", async () => {
  // One that ends sooner may have given the window to another.
  const { enter, connect, said, shown } = await startInTerminal(5.1);
  await shown;
  // The page comes after the program has given up on its own window. The list must still hold the
  // one message, without a second that promises an end on closing.
  await connect(await enter());
  expect(said.mock.calls).toEqual([[expect.stringContaining("The window didn't open.")]]);
});

test("a takeover waits for what was begun, and leaves the old page nothing", async () => {
  const { enter, connect } = await start();
  const first = await enter();
  const { bridge, closed } = await connect(first);
  const secrets = bridge.remote<Secrets>("secrets");
  // The write is begun and left open on purpose. The read after it goes over the same socket, so
  // its answer shows that the host has received the write as well.
  const written = secrets.write("velmura.locale", "en").catch(() => {});
  await secrets.read("velmura.locale");

  // Asked politely, the host gives no key and only says that the open window holds nothing unkept.
  // With "unless-lost" the takeover then goes through, since nothing would be lost.
  expect(await enter()).toEqual({ holdsUnkept: false });
  const second = await connect(await enter("unless-lost"));
  await written;
  expect(await closed).toBe(4001);
  expect(await second.bridge.remote<Secrets>("secrets").read("velmura.locale")).toBe("en");
  // The old key is dead as well, so the first page can't simply connect again.
  await expect(connect(first)).rejects.toThrow("401");
});

test("a window that comes back while the relay still starts has the account to itself", async () => {
  const folder = await emptyFolder();
  const origin = `http://localhost:${port}`;
  const say = async (path: string, body: object, secret = "") => {
    const headers = { origin, authorization: `Bearer ${secret}` };
    return (await fetch(origin + path, { method: "POST", headers, body: JSON.stringify(body) })).json();
  };
  let admission: Promise<Admission> | undefined;
  const listen = vi.fn(async () => {});
  const host = await Host.start({
    folder,
    eventLog: await openEventLog(folder, build),
    build,
    port,
    dev: false,
    listen,
    runTask: async () => {},
    earlierSecret: "from before",
    // Runs while Host.start is still pending, so the host has to answer requests before its start
    // is complete. The lease is asked for without waiting for the answer, and the pause gives the
    // request time to arrive before the relay counts as started.
    startRelay: async () => {
      const { secret } = await say("/enter", { ticket: "from before" });
      admission = say("/lease", {}, secret);
      await sleep(300);
    },
  });
  onTestFinished(() => host.stop());
  expect(await admission).toHaveProperty("key");
  // With a page in the lease, the host must not listen for the account itself, or both would work
  // on it at once.
  expect(listen).not.toHaveBeenCalled();
});

test("a page that first sends all of a large file hears that there is no room for it", async () => {
  const { enter, folder, origin } = await start();
  const { facts, key } = await enter();
  new Disk(folder).fill();
  const asked = ask({
    port,
    host: "127.0.0.1",
    path: `/file?path=${encodeURIComponent(`${facts.files?.documents}/video`)}`,
    method: "PUT",
    headers: { authorization: `Bearer ${key}`, host: `localhost:${port}`, origin },
  });
  // The wait for the answer begins before the body is sent, so an early answer can't be missed.
  const answered = once(asked, "response");
  // Far more than the buffers of a connection hold. This resolves only if the host goes on taking
  // bytes after its write has failed; otherwise the page would be stuck sending and would never
  // read the 507.
  await new Promise<void>((sent) => asked.end(Buffer.alloc(30_000_000), sent));
  const [answer] = await answered;
  answer.resume();
  expect(answer.statusCode).toBe(507);
});

test("files are shown in parts to whoever has the address, until the lease ends", async () => {
  const { enter, connect, send } = await start();
  const admission = await enter();
  const headers = { authorization: `Bearer ${admission.key}`, origin: `http://localhost:${port}` };
  const path = `${admission.facts.files?.documents}/a.html`;
  expect(
    (await send(`/file?path=${encodeURIComponent(path)}`, { method: "PUT", body: "0123456789", headers }))
      .status,
  ).toBe(204);

  const files = (await connect(admission)).bridge.remote<Files>("files");
  const address = await files.addressOf(path, "text/html");
  // No key is sent along: the address alone is enough, as an image or video element can't add a
  // header. Of the ten bytes, 2 to 4 are the characters 2, 3 and 4.
  const part = await send(address, { method: "GET", headers: { range: "bytes=2-4" } });
  expect([part.status, part.text]).toEqual([206, "234"]);
  // The page had asked for text/html. The answer names a type that a browser doesn't render, so a
  // file can't run as a page of this origin.
  expect(part.headers).toMatchObject({
    "content-range": "bytes 2-4/10",
    "content-type": "application/octet-stream",
    "cache-control": "no-store",
  });
  await expect(files.addressOf("/etc/passwd", "image/png")).rejects.toMatchObject({ code: "outside" });
  // The new lease ends the first one, and the addresses given out under it go with it.
  await enter("anyway");
  expect((await send(address, { method: "GET" })).status).toBe(404);
});

// Both ends of a part are included. The last three of ten bytes are 7 to 9, an end past the file
// is cut to 9, and a suffix longer than the file starts at 0. Of several ranges only the first
// counts. A start behind the end, a reversed or empty range and a malformed header give nothing.
test.each([
  [undefined, undefined],
  ["bytes=0-", [0, 9]],
  ["bytes=-3", [7, 9]],
  ["bytes=5-100", [5, 9]],
  ["bytes=-30", [0, 9]],
  ["bytes=0-1,4-5", [0, 1]],
  ["bytes=10-", undefined],
  ["bytes=5-4", undefined],
  ["bytes=-0", undefined],
  ["bytes=5", undefined],
  ["Bytes=0-", undefined],
])("a player that asks for %s gets %s of ten bytes", (range, part) => {
  expect(parseRange(range, 10)).toEqual(part);
});

test("what falls due goes to the page, or is done by the host when there is none", async () => {
  const ran: string[] = [];
  const { enter, connect } = await start(async (_, { name }) => void ran.push(`host ${name}`));
  const first = await connect(await enter());
  await first.bridge.remote<Tasks>("tasks").schedule({ name: "one", slot: "", at: 0 });
  // This page never attended to tasks, so the one that is due waits until the page is gone, and
  // then the host does it.
  first.socket.close();
  await expect.poll(() => ran).toEqual(["host one"]);

  const second = await connect(await enter());
  const tasks = second.bridge.remote<Tasks>("tasks");
  // The page has to attend before the task is scheduled, since a time of 0 is already past and
  // makes it due at once.
  await tasks.attend(async ({ name }) => void ran.push(`page ${name}`));
  await tasks.schedule({ name: "two", slot: "", at: 0 });
  await expect.poll(() => ran).toEqual(["host one", "page two"]);
});

test("the host goes on alone when it couldn't let a page in", async () => {
  const ran: string[] = [];
  const { folder, enter, connect } = await start(async (_, { name }) => void ran.push(name));
  const key = join(folder, "support/secrets.key");
  const { bridge, socket } = await connect(await enter());
  await bridge.remote<Secrets>("secrets").write("velmura.locale", "en");
  const tasks = bridge.remote<Tasks>("tasks");
  await tasks.schedule({ name: "before", slot: "", at: 0 });
  // Due late enough for the key to be moved away and back first. The failed entry in between must
  // not leave the host believing that a page looks after the tasks.
  await tasks.schedule({ name: "after", slot: "", at: Date.now() + 2000 });
  socket.close();
  await expect.poll(() => ran).toEqual(["before"]);
  await rename(key, `${key}.away`);
  expect(await enter()).toMatchObject({ code: "missing" });
  await rename(`${key}.away`, key);
  await expect.poll(() => ran).toEqual(["before", "after"]);
});

test("a window that rests is still there, is called back after its task, and gives way to whoever comes in", async () => {
  const stops: AbortSignal[] = [];
  const task = { name: "long", slot: "", at: 0 };
  // A short task ends by itself; any other ends only when its signal aborts. The signals are
  // collected in the order in which the tasks began, so their number tells how many the host has
  // started.
  const { host, enter, connect } = await start((_, { name }, stop) => {
    stops.push(stop);
    return name === "short" ? Promise.resolve() : new Promise((done) => (stop.onabort = () => done()));
  });
  const rests = async (name: string) => {
    const page = await connect(await enter());
    const hold = page.bridge.remote<Remote<Hold>>("hold");
    // The call may never be answered, as the page's connection ends while it rests. Its failure is
    // expected.
    hold.rest({ ...task, name }).catch(() => {});
    return page;
  };
  const first = await rests("short");
  expect(await first.closed).toBe(calledBack);

  const second = await rests("long");
  await expect.poll(() => stops).toHaveLength(2);
  // A resting window no longer holds the lease, yet it counts as a window, so the program doesn't
  // take it for closed.
  expect([host.lease.holding, host.lease.hasWindow]).toEqual([undefined, true]);
  // A link needs a page to take it, so the resting window is called back though its task hasn't
  // ended.
  host.lease.open({ link: "velmura://one", files: [] });
  expect(await second.closed).toBe(calledBack);

  const third = await rests("long");
  await expect.poll(() => stops).toHaveLength(3);
  // No insistence is needed against a window that rests. The host's task is aborted first, and the
  // resting page learns from its code that another has taken over rather than that it should
  // return.
  const other = await connect(await enter());
  expect([await third.closed, stops.every(({ aborted }) => aborted)]).toEqual([takenOver, true]);
  other.socket.close();
  await expect.poll(() => host.lease.hasWindow).toBe(false);
});

test("a window needn't wait for what the last one has asked the system", async () => {
  const { folder, enter, connect } = await start();
  const service = "org.freedesktop.GeoClue2";
  let asked = false;
  const desktop = await Desktop.start(folder, {
    system: {
      [`${service}.Manager`]: {
        // The simulated location service hands out a client but never reports a position, so the
        // first window's question stays open for good. A takeover that waited for it would run
        // into the limit of ten seconds.
        GetClient: () => {
          asked = true;
          return ["o", "/client/1"];
        },
      },
      [`${service}.Client`]: { Start: () => undefined, Stop: () => undefined },
      "org.freedesktop.DBus.Properties": { Set: () => undefined },
    },
  });
  onTestFinished(() => desktop.stop());
  const { bridge } = await connect(await enter());
  const geoClue = bridge.remote<{ position(): Promise<unknown> }>("geoClue");
  geoClue.position().catch(() => {});
  await expect.poll(() => asked).toBe(true);
  await connect(await enter("anyway"));
}, 10_000);

test.runIf(process.platform !== "win32")(
  "a window comes in though the last one was reading from a drive that has vanished",
  async () => {
    const { enter, connect, folder } = await start();
    const admission = await enter();
    const { bridge } = await connect(admission);
    const folders = bridge.remote<Remote<BackupFolders>>("backupFolders");
    const place = await folders.passFor("downloads");
    const name = "velmura-backup-20260105093000-1a2b3c4d.velmura";
    // Opening a pipe into which nobody writes hangs as well.
    const drive = join(place.path, name);
    execFileSync("mkfifo", [drive]);
    // Opening the pipe for reading and writing doesn't block, and it gives the stuck reader a
    // writer that leaves at once. Without this, that read would hang on after the test.
    onTestFinished(() => closeSync(openSync(drive, "r+")));
    // Without room, it can't be given a second name, and has to be read.
    new Disk(folder).fill();
    folders.fetch(place, name, `${admission.facts.files?.documents}/copy`).catch(() => {});
    // The entry in this folder shows that the copy has begun. Only then is there room again, so
    // that the next window can work while the old read still hangs.
    await expect.poll(() => readdir(join(folder, "unfinished"))).toHaveLength(1);
    new Disk(folder).free();
    await connect(await enter("anyway"));
  },
);

test("a link that is opened elsewhere goes to the window, or waits for one", async () => {
  const { host, enter, connect, send, origin } = await start();
  const headers = { origin, authorization: `Bearer ${host.door.secret}` };
  const open = async (link: string) =>
    JSON.parse((await send("/address", { headers, body: { link } })).text).handedOver;
  const taken: string[] = [];
  const takeAll = ({ bridge }: { bridge: BridgeEnd }) =>
    bridge.remote<DeepLinks>("deepLinks").follow((opened) => void taken.push(opened));

  // No window is there, so the link is kept. It has to arrive before the second one once a page
  // follows.
  expect(await open("velmura://one")).toBe(false);
  const first = await connect(await enter());
  await takeAll(first);
  expect(await open("velmura://two")).toBe(true);
  await expect.poll(() => taken).toEqual(["velmura://one", "velmura://two"]);
  first.socket.close();
  // The host notices the closed socket a little later, so the link is sent until it is no longer
  // handed over. It may therefore arrive more than once, and only the last one taken is compared.
  await expect.poll(() => open("velmura://three")).toBe(false);
  await takeAll(await connect(await enter()));
  await expect.poll(() => taken.at(-1)).toBe("velmura://three");
});

test.runIf(process.platform === "linux")(
  "a page has the user's browser open pages and payments, and nothing else",
  async () => {
    const [folder, { enter, connect }] = await Promise.all([emptyFolder(), start()]);
    const opener = join(folder, "xdg-open");
    const opened = join(folder, "opened");
    // Writes each argument on a line of its own, so an address that was split would show. The last
    // command decides the exit status: the script fails for the refused address and succeeds for
    // others.
    const script = `#!/bin/sh\nprintf '%s\\n' "$@" >> '${opened}'\n[ "$1" != https://refused.example/ ]`;
    await writeFile(opener, script, { mode: 0o700 });
    vi.stubEnv("PATH", folder);
    onTestFinished(() => void vi.unstubAllEnvs());
    const browser = (await connect(await enter())).bridge.remote<Browser>("browser");

    // A local file, a script, something that reads as an option of the opener, and a link back
    // into Velmura: none may reach the opener.
    for (const address of ["file:///etc/passwd", "javascript:alert(1)", "--help", "velmura://one"])
      await expect(browser.openTab(address)).rejects.toMatchObject({ code: "outside" });
    await browser.openTab("HTTPS://a.example/$(exit) ;b&c");
    // The address arrives parsed and written anew, with a small scheme and an encoded space. The
    // characters that mean something to a shell are still there, so no shell has run them.
    expect(await readFile(opened, "utf8")).toBe("https://a.example/$(exit)%20;b&c\n");

    // The payee tries to bring an amount of its own. Encoded, its ampersand can't begin a second
    // parameter, and the amount stays 1.00.
    expect(await browser.openUpi({ vpa: "a@b&am=9", amount: "1.00", note: "$(exit)" })).toBe(true);
    expect(await readFile(opened, "utf8")).toContain(
      "\nupi://pay?pa=a%40b%26am%3D9&am=1.00&cu=INR&tn=%24(exit)\n",
    );

    await expect(browser.openTab("https://refused.example")).rejects.toMatchObject({ code: "not-available" });
    await rm(opener);
    await expect(browser.openTab("https://a.example")).rejects.toMatchObject({ code: "not-available" });
  },
);

test.runIf(process.platform === "linux" && process.getuid?.() === 0)(
  "another user who reads the address in the browser's command line can't come in with it",
  async () => {
    const [folder, { host, origin }] = await Promise.all([emptyFolder(), start()]);
    const opened = join(folder, "opened");
    await writeFile(join(folder, "xdg-open"), `#!/bin/sh\necho "$1" > '${opened}'\n`, { mode: 0o700 });
    vi.stubEnv("PATH", folder);
    vi.stubEnv("DISPLAY", ":99");
    onTestFinished(() => void vi.unstubAllEnvs());
    // The address is made by a callback, so that show can say whether it will stand in a command
    // line. Such a ticket is refused to other users.
    show((how) => host.door.newAddress(how), folder);
    const read = () => readFile(opened, "utf8").catch(() => "");
    await expect.poll(read).toContain("#");
    const body = JSON.stringify({ ticket: (await read()).trim().split("#")[1] });

    const enter = `fetch("${origin}/enter", { method: "POST", headers: { origin: "${origin}" }, body: process.argv[1] })`;
    // Changing the user takes root, which is why the test runs only there. The ticket is passed as
    // an argument and not written into the script.
    const enterAs = async (uid: number) => {
      // Node.js may lie in this user's home, where nobody else could start it.
      const script = `process.setuid(${uid}); ${enter}.then(({ status }) => console.log(status))`;
      const entering = promisify(execFile)(process.execPath, ["-e", script, body], { timeout: 10_000 });
      return Number((await entering).stdout);
    };
    const nobody = 65534;
    // The order matters: the refused user mustn't use up the ticket, and root, who comes second,
    // still gets in with it. The other way round, the ticket would be spent and the 401 would
    // prove nothing.
    expect([await enterAs(nobody), await enterAs(0)]).toEqual([401, 200]);
  },
);

test("work that the host began alone can't write over what a page has stored since", async () => {
  const writes: (() => Promise<void>)[] = [];
  const { enter, connect } = await start(({ secrets }, _, stop) => {
    // The write is kept for later instead of being done, so the test can run it after a page has
    // come in, as a slow task of the host would.
    writes.push(() => secrets.write("from the host", "late"));
    return new Promise((done) => stop.addEventListener("abort", () => done()));
  });
  const before = await connect(await enter());
  await before.bridge.remote<Tasks>("tasks").schedule({ name: "due", slot: "", at: 0 });
  before.socket.close();
  await expect.poll(() => writes).toHaveLength(1);

  const first = await connect(await enter());
  await first.bridge.remote<Secrets>("secrets").write("velmura.mnemonic", "words");
  // The storage that the host's task was given ends with that task. The next window reads
  // everything back, to show that the late value wasn't stored despite the error.
  await expect(writes[0]?.()).rejects.toMatchObject({ code: "gone" });
  const second = await connect(await enter("anyway"));
  expect(await second.bridge.remote<Secrets>("secrets").readAll()).toEqual([["velmura.mnemonic", "words"]]);
});

test("the host and its pages write one log, and a page that is gone can't silence it", async () => {
  const { eventLog, enter, connect } = await start();
  const first = await connect(await enter());
  const ofPage = first.bridge.remote<Remote<EventLog>>("eventLog");
  const seen: string[] = [];
  // A signal that no one aborts, so following and muting end only with the page that asked for
  // them.
  const never = new AbortController().signal;
  ofPage.follow(({ action }) => void seen.push(action), never).catch(() => {});
  await ofPage.log("chat", "from the page");
  eventLog.log("lease", "from the host");
  await expect.poll(() => seen).toEqual(["from the page", "from the host"]);

  // Muting reaches the host's own entries too, as there is one log. If it outlasted the page, the
  // entry of the next page would be missing below.
  ofPage.muteUntil(never).catch(() => {});
  await ofPage.log("chat", "unheard");
  eventLog.log("lease", "unheard");
  const second = await connect(await enter("anyway"));
  await second.bridge.remote<Remote<EventLog>>("eventLog").log("chat", "from the next page");
  const actions = (await eventLog.events()).map(({ action }) => action);
  expect(actions).toEqual(["session_start", "from the page", "from the host", "from the next page"]);
});

test("Velmura starts where the key ring's module can't be loaded, and says what that needs", async () => {
  const folder = await emptyFolder();
  const program = [join(programFolder, "dist/node/host.js"), "--no-open", "--testing", "{}"];
  const args = [...program, "--data", folder, "--relay", "https://relay.example.org"];
  // Points the loader of the native module at a file that doesn't exist. It is the built program
  // that runs, so it has to be built before this test.
  const env = { ...process.env, NAPI_RS_NATIVE_LIBRARY_PATH: "/missing.node" };
  const started = spawn(process.execPath, args, { env });
  onTestFinished(() => void started.kill("SIGKILL"));
  // Listens before the output is awaited, since the warning may come first and would be lost.
  const told = once(started.stderr, "data");
  expect(String((await once(started.stdout, "data"))[0])).toMatch(/^Velmura is at /);
  expect(String((await told)[0])).toContain("Microsoft Visual C++ Redistributable");
  // Without a key ring the key lies in a file, and the program still starts.
  expect(await readdir(join(folder, "support"))).toContain("secrets.key");
});
