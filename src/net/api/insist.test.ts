/*
 * Runs four account actions against a test relay, each with two failures. When the wire refuses
 * from the start, the message may say that nothing happened; when the line is lost after the
 * request has arrived, it must leave that open.
 */
import { expect, test } from "vitest";
import type { AppState } from "#app/app-state.ts";
import { minutes, seconds } from "#test/clock.ts";
import { phones } from "#test/phone.ts";

const asked: [what: string, path: string, ask: (app: AppState) => Promise<unknown>][] = [
  ["deleted the account", "/api/account", ({ accounts }) => accounts.deleteAccountEverywhere()],
  ["taken a report", "/api/lost/report", ({ lost }) => lost.reportOtherDevicesLost()],
  ["removed a device", "/api/devices/other", ({ devices }) => devices.revokeDevice("other")],
  ["signed a browser out", "/api/board/web/sessions/a", ({ website }) => website.endWebSessions("a")],
];

test.for(asked)(
  "a relay that may have %s before the line died isn't said to have done nothing",
  async ([, path, ask]) => {
    const [{ app, clock, relay, wire }] = await phones(1, { registered: true });
    wire.refuse();
    expect(await ask(app)).toMatch(/Nothing was (changed|reported)|was not revoked/);
    wire.mend();
    await clock.skip(minutes(2));

    const release = relay.test.holdRequests(path);
    const asking = ask(app);
    // The request has to reach the hold before the wire refuses; otherwise this would only repeat
    // the first case.
    await clock.settle();
    wire.refuse();
    release();
    await clock.skip(seconds(30));
    expect(await asking).toContain("it may have been done all the same");
  },
);
