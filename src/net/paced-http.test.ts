/*
 * Checks the time limits of `PacedHttp` for uploads and downloads. In the first two tests
 * `transfer` plays a list of steps by a test clock, so that twenty minutes pass at once and the
 * limits can be met to the second. The outcome is either the status or the message of the error.
 * The last test uses real connections, to show that a short cut is survived and that giving up
 * closes the socket.
 */
import { expect, test } from "vitest";
import type { HttpAnswer, HttpRequest, PlatformError } from "#platform/platform.ts";
import { seconds, TestClock } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { serve } from "#test/servers/server.ts";
import { PacedHttp, tailFor } from "./paced-http.ts";

/** A step of the transfer after so many seconds: so many bytes moved, or the head of the answer. */
type Step = [after: number, what: number | "head"];

/** A server that moves by the clock. */
function transfer(steps: Step[]) {
  const clock = new TestClock();
  const run = async (
    signal: AbortSignal | undefined,
    until: "head" | "end",
    moved: (bytes: number) => void,
  ) => {
    // Takes the steps off the list that `send` and `bytes` share: after the head, `bytes` goes on
    // with those that are left. A list is used up by one transfer.
    for (let step = steps.shift(); step; step = steps.shift()) {
      await clock.sleep(seconds(step[0]), signal);
      if (step[1] === "head") return;
      moved(step[1]);
    }
    // With no head among the steps the server stays silent, far longer than the limits, until
    // `signal` ends the wait.
    if (until === "head") await clock.sleep(seconds(10_000), signal);
  };
  const client = {
    async send({ signal, onSent = () => {} }: HttpRequest): Promise<HttpAnswer> {
      await run(signal, "head", onSent);
      const bytes: HttpAnswer["bytes"] = async (how) => {
        await run(signal, "end", (count) => how?.onReceived?.(count));
        return new Uint8Array(3);
      };
      // Even a 404 is an answer, so it stands for success in the cases below.
      return { status: 404, headers: {}, bytes } as HttpAnswer;
    },
  };
  const paced = new PacedHttp(client, clock);
  const outcome = async (moving: Promise<{ status: number }>) => {
    // Both outcomes are handled before the clock moves, so a rejection during the skip isn't left
    // unhandled.
    const result = moving.then(
      ({ status }) => status,
      (error: PlatformError) => error.message,
    );
    // Beyond the 1200 s that a transfer may take as a whole, so that this limit shows as well.
    await clock.skip(seconds(1300));
    return result;
  };
  return { paced, outcome };
}

test("an upload may be slow, but not stand still", async () => {
  // A report every 50 s never stalls for 60 s, so only the total ends it. The one at 1200 s is the
  // 24th, with the number 23, as the message says.
  const steady = Array.from({ length: 40 }, (_, index): Step => [50, index]);
  // Once the body is out, the wait for the answer depends on its size: 100 s are too long after
  // 10,000 bytes, but not after 500,000. Pauses of exactly 60 s pass, and one of 62 s fails. An
  // empty upload also has 60 s for its answer.
  const cases: [size: number, steps: Step[], outcome: number | string][] = [
    [
      10_000,
      [
        [1, 10_000],
        [100, "head"],
      ],
      "no answer 64 s after the last of 10000 bytes",
    ],
    [
      500_000,
      [
        [1, 500_000],
        [100, "head"],
      ],
      404,
    ],
    [
      500_000,
      [
        [60, 65_536],
        [60, 500_000],
        [0, "head"],
      ],
      404,
    ],
    [
      500_000,
      [
        [60, 65_536],
        [62, 131_072],
        [0, "head"],
      ],
      "upload stopped at 65536 of 500000 bytes for 60 s",
    ],
    [500_000, steady, "upload over 20 min (23 of 500000 bytes handed over)"],
    [0, [[60, "head"]], 404],
  ];
  for (const [size, steps, expected] of cases) {
    const { paced, outcome } = transfer(steps);
    const upload = paced.send({ method: "POST", url: "", body: new Uint8Array(size) });
    expect(await outcome(upload)).toBe(expected);
  }
  // The time grows by about a second for each 2048 bytes: a mebibyte adds 512 s to the first 60.
  // Fifty million bytes get no more than that.
  expect([0, 100_000, 1 << 20, 50_000_000].map(tailFor)).toEqual([60, 108, 572, 572].map(seconds));
});

test("a download has to begin soon, and to go on", async () => {
  // Thirty seconds for the head are just in time and 32 too many. After the head, the pauses and
  // the total have the same limits as in an upload.
  const cases: [steps: Step[], outcome: number | string][] = [
    [[[32, "head"]], "no answer in 30 s"],
    [
      [
        [30, "head"],
        [60, 10],
        [60, 20],
      ],
      404,
    ],
    [
      [
        [0, "head"],
        [62, 10],
      ],
      "download stopped at 0 bytes for 60 s",
    ],
    [
      [[0, "head"], ...Array.from({ length: 40 }, (_, index): Step => [50, index])],
      "download over 20 min (23 bytes in)",
    ],
  ];
  for (const [steps, expected] of cases) {
    const { paced, outcome } = transfer(steps);
    expect(await outcome(paced.get({ url: "" }))).toBe(expected);
  }
});

test("a cut of a minute is outlived, and a dead connection is really ended", async () => {
  const [phone] = await phones(1);
  const { clock } = phone;
  // Each request puts its own function here, so a call lets the latest one go on.
  let goOn = () => {};
  const ended: string[] = [];
  const { url } = await serve((request, response) => {
    request.socket.once("close", () => ended.push(request.url ?? ""));
    // These four bytes are what "stopped at 4 bytes" counts. An upload isn't read at all until
    // `goOn`.
    if (request.method === "GET") response.write("half");
    goOn = () => {
      request.resume().once("end", () => response.end("whole"));
      if (request.method === "GET") response.end("whole");
    };
  });
  const paced = new PacedHttp(phone.platform.http, clock);
  // Large enough that the system's buffers can't swallow it whole, or the upload wouldn't stand
  // still while the server doesn't read.
  const body = new Uint8Array(20_000_000);
  const start = {
    up: () => paced.send({ method: "POST", url: `${url}/up`, body }),
    down: () => paced.get({ url: `${url}/down` }),
  };
  for (const [way, text, error] of [
    ["up", "whole", /^upload stopped at \d+ of 20000000 bytes for 60 s$/],
    ["down", "halfwhole", /^download stopped at 4 bytes for 60 s$/],
  ] as const) {
    const cut = start[way]();
    // One second short of the limit for standing still, so the transfer must still come through
    // whole.
    await clock.skip(seconds(59));
    goOn();
    expect((await cut).text).toBe(text);

    const dead = start[way]().catch((error) => error);
    // Under load the system may take some of it later.
    await clock.skip(seconds(130));
    expect((await dead).message).toMatch(error);
    // Whoever doesn't read doesn't notice either.
    goOn();
    // Sockets close in real time, not by the test clock, so this has to be polled for.
    await expect.poll(() => ended).toContain(`/${way}`);
  }
});
