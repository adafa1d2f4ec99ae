/*
 * Runs updates from the signed manifest to the installer, with a local HTTP server as the update
 * host and a phone whose platform is partly faked. `phoneWithRelease` sets both up and returns
 * `machine`, through which a test steers them: `fault` spoils one package request, while the other
 * settings last until changed. Results are read from what was asked of the server, what reached
 * the installer, what is left in the folder and what was logged. Time-outs and schedules follow
 * the phone's clock, which the tests move by hand.
 */
import { randomBytes } from "node:crypto";
import { existsSync, readdirSync, statSync } from "node:fs";
import { mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { layersOf } from "#app/window/layer-rules.ts";
import { build } from "#build";
import { PlatformError } from "#platform/platform.ts";
import { PublishedFiles } from "#relay/downloads/published-files.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { publisher } from "#test/languages.ts";
import { phones } from "#test/phone.ts";
import { publisherKey, release } from "#test/publisher.ts";
import { serve } from "#test/servers/server.ts";
import { PublishedFolder } from "../../../scripts/publisher/published-folder.ts";
import { publishManifest } from "../../../scripts/publisher/release.ts";
import { sha256Hex } from "./manifest-signature.ts";
import { QuietUpdate } from "./quiet-update.ts";

/**
 * One above the running build, the smallest number that counts as newer.
 */
const next = build.number + 1;
const archive = randomBytes(1000);

const noRelay = () => Promise.reject(new Error("these phones need no relay"));

/** A phone that can install, whose downloads pass through a server that the test can make fail. */
async function phoneWithRelease() {
  const machine = {
    /** How the next request for a package goes. */
    fault: undefined as "cut" | "silence" | "no ranges" | "endless" | "redirect" | undefined,
    /** The range of each request for a package. */
    asked: [] as string[],
    installed: [] as string[],
    battery: 100,
    link: "eth0",
    inFront: true,
    hasRoom: true,
    hasRegistry: true,
  };
  const published = new PublishedFolder(await emptyFolder(), publisher);
  const files = new PublishedFiles(published.folder);
  const { url } = await serve(async (request, response) => {
    // The manifest and its signature are served here, so they neither use up a fault nor show in
    // `asked`.
    if (!request.url?.endsWith(".apk")) return files.send(request, response).catch(notFound);
    const { fault } = machine;
    // Cleared before the answer, so a fault hits one request and the next goes through normally.
    machine.fault = undefined;
    machine.asked.push(request.headers.range ?? "all");
    // Sends the whole package with status 200 even when a range was asked for, so the phone must
    // not append it to what it has.
    if (fault === "no ranges") return void response.end(archive);
    // Announces 2 ** 40 bytes, a tebibyte, but sends a single one.
    if (fault === "endless") return void response.writeHead(206, { "content-length": 2 ** 40 }).write("x");
    // Points back to the same address. A client that followed it would get the package, as the
    // fault is used up, and leave a second entry in `asked`.
    if (fault === "redirect") return void response.writeHead(302, { location: request.url }).end();
    if (!fault) return files.send(request, response).catch(notFound);
    // Promises 1000 bytes, of which 400 follow: hence the 40% in the tests.
    response.writeHead(200, { "content-length": archive.length });
    response.write(archive.subarray(0, 400));
    // Leaves the connection open, so it is the phone that has to give up waiting.
    if (fault === "silence") return;
    // What the phone hasn't read by then is lost with the connection.
    await vi.waitUntil(
      () => readdirSync(folder).some((name) => statSync(join(folder, name)).size === 400),
      20_000,
    );
    response.destroy();

    // Needs a rejection that carries a `status`, which becomes the whole answer.
    function notFound({ status }: { status: number }): void {
      response.writeHead(status).end();
    }
  });
  const [phone] = await phones(1, {
    build: { relay: url, publisherKey },
    parts: {
      can: { notify: false, clipboard: false, share: false, install: true },
      installer: {
        // Hashes the file at the moment of installation, so a test can tell exactly which bytes
        // the installer was given.
        install: async (path) => {
          if (!machine.hasRegistry) throw new PlatformError("failed", "npm ci failed");
          machine.installed.push(sha256Hex(await readFile(path)));
        },
        // With no package on this list, the service refuses none for having failed to come up
        // before.
        dropped: async () => [],
        hasRoom: async () => machine.hasRoom,
      },
      net: {
        dial: noRelay,
        lookUp: noRelay,
        connect: noRelay,
        listen: noRelay,
        ownRelay: noRelay,
        interfaces: async () => [{ name: machine.link, addresses: ["192.0.2.1"] }],
        // Gives no answer about metering, so the tests vary the connection by the name in `link`
        // alone.
        isMetered: async () => undefined,
        follow: async () => {},
      },
      power: { read: async () => ({ level: machine.battery, charging: false }) },
      front: {
        get inFront() {
          return machine.inFront;
        },
        visible: true,
        follow: () => () => {},
      },
    },
  });
  // The server's handler reads this too. That works because it does so on a package request, which
  // comes after this line has run.
  const folder = join(phone.folder, "support/updates");
  const publish = (number: number, bytes: Uint8Array = archive) => release(published, url, number, bytes);
  await publish(next);
  /** "Update now". Gives what the screen says of a failure. */
  async function update(): Promise<string | undefined> {
    const { attempt } = phone.program.updates;
    await attempt.go(false, () => phone.app.lifecycle.whenFree());
    return "error" in attempt.step ? attempt.step.error : undefined;
  }
  // An empty `event` matches every line that the updates have logged.
  const logged = (event: string) => phone.log.filter((line) => line.includes(`[update] ${event}`));
  return {
    phone,
    machine,
    url,
    published,
    publish,
    update,
    logged,
    folder,
  };
}

test("only a signed offer from the own origin covers the window, and only a signed withdrawal uncovers it", async () => {
  const { phone, url, published, publish, logged } = await phoneWithRelease();
  const { gate, service } = phone.program.updates;
  // Carries a higher number than the build already on offer, so a bad offer that got through would
  // move `pending` from `next` to `next + 1`. The package itself is never fetched here.
  const leg = { build: next + 1, url: `${url}/downloads/a.apk`, sha256: sha256Hex(archive) };
  const offer = (change: object) => publishManifest(published, { android: { ...leg, ...change } });
  expect(await gate.check("manual")).toBe(true);
  expect([service.notes?.lines, layersOf(phone.app)]).toEqual([
    ["Starts sooner"],
    ["main", "update", "launch"],
  ]);

  // The stages run in order on the same folder. `reached` tells whether the manifest was signed
  // and readable, not whether its offer was any good: a foreign address or a short hash still
  // gives true. The padding of 5 MiB exceeds the 4 MiB that the service reads. The unsigned
  // manifest fails against the signature left from the stage before.
  for (const [stage, outcome, reached] of [
    [() => offer({ url: "https://evil.example/downloads/a.apk" }), /check_other_rail.*evil.example/, true],
    [() => offer({ sha256: leg.sha256.slice(1) }), /check_none.*bad_sha/, true],
    [() => publishManifest(published, {}), /check_no_leg/, true],
    [() => publishManifest(published, []), /check_unreachable/, false],
    [() => offer({ padding: " ".repeat(5 << 20) }), /check_unreachable/, false],
    [
      () => published.put("/downloads/latest.json", JSON.stringify({ android: leg })),
      /refused.*sha256/,
      false,
    ],
    [() => rm(join(published.folder, "downloads/latest.json.sig")), /manifest_refused.*no_sig/, false],
    [() => rm(published.folder, { recursive: true }), /check_http.*404/, false],
  ] as const) {
    await stage();
    // Without `force`, a check within a minute of the last one would be skipped, and `reached`
    // would repeat the old result.
    expect([await gate.check("manual", { force: true }), service.pending]).toEqual([reached, next]);
    await expect.poll(() => logged("").at(-1)).toMatch(outcome);
  }

  // A signed manifest that names the running build is what withdraws an offer: it clears `pending`
  // and the notes, and the gate drops its remembered offer. `offer()` then asks once more and
  // again finds nothing.
  await publish(build.number);
  await gate.check("manual", { force: true });
  expect([service.notes, await gate.offer(), layersOf(phone.app)]).toEqual([
    undefined,
    undefined,
    ["main", "launch"],
  ]);
});

test("a window in front checks every half hour, and one in the background doesn't", async () => {
  const { phone, machine, logged } = await phoneWithRelease();
  const { gate } = phone.program.updates;
  gate.start();
  for (const inFront of [true, false]) {
    // A tick that falls into a running check is dropped without a log line, so the clock moves
    // only once the last check is over.
    await vi.waitUntil(() => !gate.checking, { timeout: 20_000 });
    machine.inFront = inFront;
    await phone.clock.skip(minutes(30));
  }
  // The space after "check" keeps out outcomes such as `check_found`. The cold start and the tick
  // in front are logged, and the tick in the background isn't.
  expect(logged("check ").map((line) => /cold_start|tick/.exec(line)?.[0])).toEqual(["cold_start", "tick"]);
});

test.each([
  ["cut", undefined],
  ["silence", undefined],
  ["cut", "no ranges"],
] as const)("after a %s a download goes on where it stopped (%s)", async (fault, nextFault) => {
  const { phone, machine, update } = await phoneWithRelease();
  const { attempt } = phone.program.updates;
  machine.fault = fault;
  // Not awaited yet: after a silence it settles only once the clock has been moved past the
  // time-out.
  const stopped = update();
  if (fault === "silence") {
    // Waits for the first bytes, or the time-out could strike with nothing to resume from.
    await phone.app.until(() => "progress" in attempt.step && attempt.step.progress > 0);
    await phone.clock.skip(seconds(60));
  }
  expect(await stopped).toMatch("The download stopped at 40%");
  machine.fault = nextFault;
  expect(await update()).toBeUndefined();
  // The second request starts at byte 400 in all three cases. Where the server ignores the range,
  // the matching hash shows that the 400 bytes were not kept in front of the full package.
  expect([machine.asked, machine.installed]).toEqual([["all", "bytes=400-"], [sha256Hex(archive)]]);
});

// A complete `.part` file still costs one request, from byte 1000 on, whereas the finished package
// costs none.
test.each([
  ["after the last byte", `Velmura-${next}.apk.part`, ["bytes=1000-"]],
  ["while it unpacks", "Velmura.apk", []],
])("a program that is killed %s doesn't fetch the package again", async (_, left, asked) => {
  const { machine, update, folder } = await phoneWithRelease();
  await mkdir(folder);
  await writeFile(join(folder, left), archive);
  expect(await update()).toBeUndefined();
  expect([machine.asked, machine.installed]).toEqual([asked, [sha256Hex(archive)]]);
});

test("a downloaded update waits for what the user has begun to send meanwhile", async () => {
  const { machine, phone, update } = await phoneWithRelease();
  let finish = () => {};
  const updating = update();
  const sending = phone.app.media.handovers.during(
    () =>
      new Promise<void>((done) => {
        finish = done;
      }),
  );
  const { attempt } = phone.program.updates;
  // A progress of 1 means that the package is ready and just the installation remains.
  await phone.app.until(() => "progress" in attempt.step && attempt.step.progress === 1);
  // Ends either way: an update that failed to wait would settle first and show up in `installed`,
  // and one that waits lets the minute pass.
  await Promise.race([updating, phone.clock.skip(minutes(1))]);
  expect([machine.asked, machine.installed]).toEqual([["all"], []]);
  finish();
  await sending;
  expect(await updating).toBeUndefined();
  expect(machine.installed).toHaveLength(1);
});

test("a changed package is discarded, and the next try takes the release that has replaced it", async () => {
  const { machine, published, publish, update, folder } = await phoneWithRelease();
  // Keeps the length and the signed manifest, so the hash alone gives the change away.
  await published.put(`/downloads/Velmura-${next}.apk`, archive.toReversed());
  expect(await update()).toMatch("did not check out, so nothing was installed");
  expect([await readdir(folder), machine.installed]).toEqual([[], []]);
  const mended = randomBytes(10);
  // The next try has to ask for a new offer. With the remembered one, it would fetch the changed
  // package again.
  await publish(next + 1, mended);
  expect([await update(), machine.installed]).toEqual([undefined, [sha256Hex(mended)]]);
});

test("a server can neither fill the disk nor send the download elsewhere", async () => {
  const { machine, update, folder } = await phoneWithRelease();
  machine.fault = "cut";
  await update();
  for (const fault of ["endless", "redirect"] as const) {
    machine.fault = fault;
    expect(await update()).toMatch("did not check out, so nothing was installed");
    expect(await readdir(folder)).toEqual([]);
  }
  // The cut leaves 400 bytes, so the endless answer meets a request from there. Its failure
  // empties the folder, and the next request asks for everything. A fourth entry would mean that
  // the redirect was followed.
  expect(machine.asked).toEqual(["all", "bytes=400-", "all"]);
});

test("without room for an update, the chats can be reached until there is some", async () => {
  const { phone, machine, update, folder } = await phoneWithRelease();
  const { attempt, gate } = phone.program.updates;
  const isCovered = () => layersOf(phone.app).includes("update");
  const check = () => gate.check("manual", { force: true });
  await check();
  phone.disk.fill();
  machine.hasRoom = false;
  expect(await update()).toBe("The disk is full. Make some room and try again.");
  // The failure alone doesn't uncover the window. It takes `putOff`, which the button on the
  // screen calls.
  expect([isCovered(), await readdir(folder)]).toEqual([true, []]);
  attempt.putOff();
  // Finds the same build again, which also makes the attempt look for room. There is none, so the
  // window stays free.
  await check();
  expect(isCovered()).toBe(false);
  phone.disk.free();
  machine.hasRoom = true;
  await check();
  // Polled, because the check doesn't wait for the attempt's look for room.
  await expect.poll(isCovered).toBe(true);
  expect([await update(), machine.installed]).toEqual([undefined, [sha256Hex(archive)]]);
});

test.each([
  [{ hasRegistry: false }, "The installer did not open. Tap below to try again."],
  [{ fault: "redirect" }, "The download failed or did not check out, so nothing was installed."],
  [{ fault: "cut" }, "The download stopped at 40%"],
] as const)(
  "where %o keeps an update away, the chats can be reached until the next start",
  async (fault, says) => {
    const { phone, machine, update } = await phoneWithRelease();
    const { attempt, gate } = phone.program.updates;
    const isCovered = () => layersOf(phone.app).includes("update");
    Object.assign(machine, fault);
    expect(await update()).toMatch(says);
    attempt.putOff();
    // Unlike a full disk, these failures aren't lifted by a later check that finds the build
    // again. `takeUp` does that.
    await gate.check("manual", { force: true });
    expect(isCovered()).toBe(false);
    attempt.takeUp();
    expect(isCovered()).toBe(true);
  },
);

test("the quiet update isn't put off by a start, spares battery and data, and what it staged isn't fetched again", async () => {
  const { phone, machine, update, logged, folder } = await phoneWithRelease();
  // Stands for a start of the program: a new `QuietUpdate` that shares just the platform, and so
  // the disk and the clock, with the one before.
  const arm = (number = build.number) =>
    new QuietUpdate({ platform: phone.platform, build: { ...phone.program.build, number } }).arm();
  const outcomes = () => logged("quiet_").map((line) => /quiet_(\w+)/.exec(line)?.[1]);
  /** The clock stops at the run, or its time-outs would pass before the server has answered. */
  async function runsIn(wait: number, outcome: string): Promise<void> {
    await phone.clock.skip(wait);
    await expect.poll(() => outcomes().at(-1)).toBe(outcome);
    await phone.clock.settle();
  }

  await arm();
  await phone.clock.skip(minutes(10));
  await arm();
  machine.battery = 5;
  await phone.clock.skip(minutes(6));
  Object.assign(machine, { battery: 80, link: "wwan0" });
  await phone.clock.skip(minutes(15));
  // The skips so far end 10, 16 and 31 minutes after the first `arm`. Neither the low battery nor
  // the mobile link let a run begin, and nothing was logged.
  expect(logged("")).toEqual([]);
  Object.assign(machine, { link: "wlan0", fault: "cut" });
  await runsIn(minutes(14), "interrupted_40");
  await runsIn(hours(12), "staged");
  // Finds the package complete on disk, so `asked` stays at the two requests of the runs before.
  await runsIn(hours(12), "staged_already");
  // What is staged quietly isn't announced to the program, so it doesn't cover the window.
  expect(phone.program.updates.pending).toBeUndefined();

  await arm();
  expect(await update()).toBeUndefined();
  expect([machine.asked, machine.installed]).toEqual([["all", "bytes=400-"], [sha256Hex(archive)]]);
  // Starts as the build that was staged, which makes the leftover package useless, and it is
  // deleted.
  await arm(next);
  expect(await readdir(folder)).toEqual([]);
});

test("clearing temporary files takes old downloads, and leaves fresh ones and folders", async () => {
  const [phone] = await phones(1);
  const folder = join(phone.folder, "support/updates");
  await mkdir(join(folder, "folder"), { recursive: true });
  await writeFile(join(folder, "Velmura.apk"), archive);
  expect(await phone.app.storageUse.clearTemporary()).toBe(0);
  // The phone's clock moves while the files keep their times, so both the package and the folder
  // now look two hours old.
  await phone.clock.jump(hours(2));
  expect(await phone.app.storageUse.clearTemporary()).toBe(archive.length);
  expect(existsSync(join(folder, "folder"))).toBe(true);
});
