/*
 * Runs `fetchAndSolve` against a server with scripted answers, and compares the log lines and the
 * solution with what each script should lead to. The scripts share one phone, its clock and its
 * log, so they run one after another, each with a server of its own. A second test aborts a job
 * that is too hard to finish by itself in time.
 */
import { expect, test } from "vitest";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import { leadingZeroBits } from "#crypto/primitives/proof-of-work.ts";
import { phones } from "#test/phone.ts";
import { serve } from "#test/servers/server.ts";

test("a challenge is solved, and whatever isn't one is passed over", async () => {
  const challenge = { challenge: "abc", bits: 9.7, sig: "signed" };
  const cases: [answers: (object | number | "broken")[], log: string[]][] = [
    [
      ["broken", [], challenge],
      ["retry fetch_fail 1", "retry fetch_fail 2", "solved"],
    ],
    [
      ["broken", "broken", "broken"],
      ["retry fetch_fail 1", "retry fetch_fail 2", "retry fetch_fail 3", "skip fetch_fail_final"],
    ],
    [[503], ["skip http_503 1"]],
    [[{ ...challenge, bits: 0 }], ["skip disabled"]],
    [[{ ...challenge, sig: 1 }], ["skip disabled"]],
    [[{ ...challenge, bits: 33 }], ["skip too_hard"]],
  ];
  const [phone] = await phones(1);
  for (const [answers, log] of cases) {
    const { url } = await serve(({ url }, response) => {
      // Each request takes the next answer; once the script is used up, a further one has its
      // connection cut.
      const answer = url === "/api/pow" ? answers.shift() : 404;
      if (answer === "broken" || answer === undefined) response.destroy();
      else if (typeof answer === "number") response.writeHead(answer).end();
      else response.end(JSON.stringify(answer));
    });
    phone.log.length = 0;
    const solving = phone.program.powSolver.fetchAndSolve(url, phone.platform.http);
    // The waits after the first and second failure are 400 and 800 ms, 1200 together; none follows
    // the third.
    await phone.clock.skip(1200);
    const solution = await solving;
    const written = phone.log
      .filter((line) => line.includes("[pow]"))
      .map((line) => {
        const [, event, fields = "{}"] = /\[pow\] (\w+) {2}(.*)/.exec(line) ?? [];
        const { why, try: attempt } = JSON.parse(fields);
        return [event, why, attempt].filter((part) => part !== undefined).join(" ");
      });
    expect(written).toEqual(log);
    if (!log.includes("solved")) expect(solution).toBeUndefined();
    else {
      expect(solution).toMatchObject({
        challenge: "abc",
        sig: "signed",
        nonce: expect.stringMatching(/^\d+$/),
      });
      // The 9.7 bits asked for are cut to 9, and a nonce may happen to give more.
      expect(leadingZeroBits(sha256(utf8(`abc.${solution?.nonce}`)))).toBeGreaterThanOrEqual(9);
    }
  }
});

test("hard work can be given up", async () => {
  const [phone] = await phones(1);
  const stop = new AbortController();
  const job = { challenge: "abc", bits: 32, signal: stop.signal };
  const solving = phone.platform.jobs.solvePowChallenge(job);
  // At 32 bits the job needs some four billion tries on average, so the abort comes long before a
  // solution is likely.
  setImmediate(() => stop.abort());
  await expect(solving).rejects.toMatchObject({ code: "aborted" });
});
