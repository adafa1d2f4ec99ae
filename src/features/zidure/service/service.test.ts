/*
 * Checks how calls to the public service behave at their edges: where a request goes after a 421,
 * which ids and paths are refused, what becomes of an answer that isn't JSON, how long a slow one
 * may take, and how a form is encoded. The first test drives `movedClient` with a client made by
 * hand and the last calls `formOf` directly. Those between go through `echoApi` of a registered
 * phone, whose relay and clock the test controls.
 */
import { expect, test } from "vitest";
import { loggablePath } from "#platform/log-text.ts";
import type { HttpAnswer, HttpRequest } from "#platform/platform.ts";
import { seconds } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { formOf } from "./form.ts";
import { movedClient } from "./moved-client.ts";

const relay = "https://relay.example";
const json = { "content-type": "application/json" };

// `asked` lists the origins that should get the request, in order: two when the move is followed,
// one when it isn't. A new host may come with a port, as 8443 does, but the relay's own host with
// another port is not followed.
test.each<[why: string, header: string | undefined, request: Partial<HttpRequest>, asked: string[]]>([
  ["a move", "https://new.example/", {}, [relay, "https://new.example"]],
  ["another port", "https://new.example:8443", {}, [relay, "https://new.example:8443"]],
  ["a path", "https://new.example/x", {}, [relay]],
  ["a user", "https://me@new.example", {}, [relay]],
  ["a query", "https://new.example?x", {}, [relay]],
  ["no encryption", "http://new.example", {}, [relay]],
  ["the same host", `${relay}:444`, {}, [relay]],
  [
    "a stranger's word",
    "https://new.example",
    { url: "https://other.example/p?q=1" },
    ["https://other.example"],
  ],
  ["a token", "https://new.example", { headers: { Authorization: "Bearer t" } }, [relay]],
  ["an upload", "https://new.example", { headers: { "content-type": "multipart/form-data" } }, [relay]],
])("%s in a 421 is followed only where it is safe", async (_, header, request, asked) => {
  // Every send is recorded and answered with the same 421, also the one to the new origin, so a
  // client that went on following would show up as a third entry.
  const sent: HttpRequest[] = [];
  const answer = { status: 421, headers: { "x-velmura-echo-origin": header }, close: async () => {} };
  const client = {
    async send(one: HttpRequest) {
      sent.push(one);
      return answer as unknown as HttpAnswer;
    },
  };
  const moves: string[] = [];
  const moved = movedClient(
    client,
    () => relay,
    (origin) => moves.push(origin),
  );
  // A row's fields replace these whole: the one with a token sends `Authorization` alone, without
  // the content type from `json`.
  await moved.send({ method: "GET", url: `${relay}/p?q=1`, headers: json, ...request });
  expect(sent.map(({ url }) => url)).toEqual(asked.map((origin) => `${origin}/p?q=1`));
  // The next request goes there, also when this one couldn't be repeated.
  const isLearnt = asked.length === 2 || request.headers !== undefined;
  // The rows with a token or an upload bring `headers`: they are sent once, yet report the move.
  // For "a path" there is one send and no `headers`, so nothing may be reported.
  expect(moves).toHaveLength(isLearnt ? 1 : 0);
});

test("an id from outside can't change a call, and no log tells whom the user looked at", async () => {
  const [a] = await phones(1, { registered: true });
  const { echoApi } = a.app.zidure.access;
  await expect(echoApi.show("..")).rejects.toThrow("an id");
  await expect(echoApi.v4Get("/api/echo/../me")).rejects.toThrow("leads elsewhere");
  await expect(echoApi.v4Post("/api/echo/x?y", {})).rejects.toThrow("leads elsewhere");
  // Whether this call succeeds doesn't matter here, only what it leaves in the log.
  await echoApi.voice("ana_from_delhi").catch(() => {});
  await a.clock.settle();
  expect(a.log.join("\n")).not.toContain("ana_from");
  expect(loggablePath(`${relay}/api/echo/invite/CODE`)).toBe("/api/echo/…");
});

// Neither status may be believed when the body is HTML: a 200 would pass for a finished deletion
// or joining, and a 404 for an echo that is gone.
test("the page of a company's filter is no word of the service's", async () => {
  const [a] = await phones(1, { registered: true });
  const { echoApi } = a.app.zidure.access;
  const page = [Buffer.from("<!DOCTYPE html>")];
  const calls: [status: number, ask: () => Promise<unknown>][] = [
    [200, () => echoApi.deleteVoice("x", {})],
    [200, () => echoApi.v4Post("/api/echo/x/join", {})],
    [404, () => echoApi.show("x")],
  ];
  for (const [status, ask] of calls) {
    a.relay.test.answer("/api/echo/x", status, page);
    // The source text of `ask` is the message, so that a failure tells which of the calls it was.
    await expect(ask(), String(ask)).rejects.toThrow("isn't JSON");
  }
});

test("posts may take their time on a slow line", async () => {
  const [{ app, clock, relay }] = await phones(1, { registered: true });
  const { echoApi } = app.zidure.access;
  for (const ask of [() => echoApi.posts("x", ""), () => echoApi.v4Get("/api/echo/x/posts")]) {
    // The body comes in two pieces with 25 seconds between them. A generator can be read only
    // once, so each round makes its own.
    async function* slowly() {
      yield Buffer.from('{"posts":[');
      await clock.sleep(seconds(25));
      yield Buffer.from("]}");
    }
    relay.test.answer("/api/echo/x/posts", 200, slowly(), { times: 1 });
    // Both endings become text before the clock moves on, so a rejection is handled at once and
    // its message shows up in the comparison below.
    const outcome = ask().then(JSON.stringify, String);
    await clock.skip(seconds(26));
    expect(await outcome).toContain("[]");
  }
});

test("a form is written as browsers write theirs", async () => {
  const { body, type } = formOf([
    ["pn", "key"],
    ["audio", new Uint8Array([65, 66]), "voice.m4a", "audio/mp4"],
  ]);
  // The platform's own parser reads the form back, which tests the boundary and the headers of the
  // parts without fixing their exact bytes. The bytes 65 and 66 are read as "AB".
  const form = await new Response(body as BodyInit, { headers: { "content-type": type } }).formData();
  const file = form.get("audio") as File;
  expect([form.get("pn"), file.name, file.type, await file.text()]).toEqual([
    "key",
    "voice.m4a",
    "audio/mp4",
    "AB",
  ]);
});
