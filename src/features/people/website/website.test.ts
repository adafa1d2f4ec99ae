/*
 * Runs the website sign-in of whole test phones against a relay whose answers are staged by path.
 * A test stages an answer, calls `website` or `accountPin`, and then compares the returned
 * sentence and the state left behind. Part of the work goes on after a call has returned, such as
 * telling the account's other devices, so `clock.settle()` comes before such state is read.
 * Requests can also be held, to let something else happen while one is under way.
 */
import { expect, test } from "vitest";
import type { Fields } from "#relay/server/requests/calls.ts";
import { minutes, seconds } from "#test/clock.ts";
import { phones } from "#test/phone.ts";

test("an account has one code, and shows none that could be another's", async () => {
  const [a, b] = await phones(2, { registered: true });
  const { accountPin, website } = a.app;
  const code = website.myVelmuraCode ?? "";
  expect(code).toMatch(/^[0-9A-Y]{10}$/);
  expect(b.app.website.myVelmuraCode).not.toBe(code);
  expect((await a.another()).app.website.myVelmuraCode).toBe(code);

  a.relay.test.answer("/api/board/code/mint", 429);
  // Status, body, and the code expected afterwards. A 500 settles nothing, so the second round
  // asks again and gets the code. The other two settle the matter: the last one's code belongs to
  // the other account and fails the check against this account's id.
  const answers: [number, Fields, string | undefined][] = [
    [500, {}, code],
    [404, { error: "none" }, undefined],
    [200, { code: b.app.website.myVelmuraCode ?? "", n: 1 }, undefined],
  ];
  for (const [status, body, shown] of answers) {
    // Clears the code and the mark that it was settled. Otherwise the next row would send no
    // request and would see the code of the row before.
    website.accountForgotten();
    // Staged for one request only, so asking a second time would bring the real code. That makes
    // undefined proof that nobody asked again.
    a.relay.test.answer("/api/board/code/mine", status, body, { times: 1 });
    // Only what may have been chance is asked again.
    for (let time = 0; time < 2; time++) {
      await accountPin.refreshAccountControl("resume");
      await a.clock.settle();
    }
    expect(website.myVelmuraCode).toBe(shown);
  }
});

test("browsers are signed out with a new PIN, and when a device was somebody else's", async () => {
  const [a] = await phones(1, { registered: true });
  const { accountPin, website } = a.app;
  const thief = await a.another();
  a.relay.test.answer("/api/code/enrol-ticket", 200, { ticket: "t" });
  a.relay.test.answer("/api/board/code/web-key", 200);
  a.relay.test.answer("/api/board/web/sessions", 200, { sessions: [{ id: "a" }] });
  await accountPin.setVelmuraPin("314159");
  await website.turnOnWebSignIn("314159");
  await website.loadWebSessions();
  // There has to be a session here, or the empty list below would prove nothing.
  expect(website.webSessions).toHaveLength(1);

  expect(await accountPin.setVelmuraPin("271830")).toBeUndefined();
  await a.clock.settle();
  // A new PIN ends the sessions but leaves the key, so sign-in stays on.
  expect([website.webSignInOn, website.webSessions]).toEqual([true, []]);
  const device = thief.app.devices.deviceId ?? "";
  // Here ending the sessions isn't enough, since the device that is put out still holds the key.
  // Sign-in is turned off altogether.
  expect(await accountPin.notMe(device, "271830", "161803")).toBeUndefined();
  await a.clock.settle();
  expect(website.webSignInOn).toBe(false);
});

test("a browser that was signed out doesn't come back with a list from before", async () => {
  const [a] = await phones(1, { registered: true });
  const { website } = a.app;
  const { test: staged } = a.relay;
  const path = "/api/board/web/sessions";
  // Switches sign-in on without PIN or relay; `loadWebSessions` would otherwise return at once.
  await website.keepWebKey("key");
  staged.answer(`GET ${path}`, 200, { sessions: [{ id: "a" }, { id: "b" }] }, { times: 1 });
  staged.answer(path, 200, { sessions: [{ id: "a" }] });
  const release = staged.holdRequests(path);
  const listed = website.loadWebSessions();
  await a.clock.settle();
  // Ends "b" while the older list, which still has it, is on its way. This raises the count of
  // endings from 0 to 1.
  expect(await website.endWebSessions("b")).toBeUndefined();
  release();
  await listed;
  // The load began at count 0 and finds 1, so it drops its list and asks again, which gives only
  // "a".
  expect(website.webSessions).toMatchObject([{ id: "a" }]);
});

test("signing in on the website is turned on and off for all devices of the account", async () => {
  const [a] = await phones(1, { registered: true });
  const tablet = await a.another();
  const { relay } = a;
  const { website } = a.app;
  // For each device: whether sign-in is on, whether it has the key, and the key in its store. All
  // three have to agree.
  const state = async () => {
    await a.clock.settle();
    return Promise.all(
      [a, tablet].map(async ({ app }) => {
        const { webKeyHere, webSignInOn } = app.website;
        return [webSignInOn, webKeyHere, await app.secureStore.webKey.read()];
      }),
    );
  };
  const off = [false, false, undefined];
  const failed = { error: "failed" };

  const unreached = "Velmura could not reach the relay. Nothing was changed; try again when you are online.";
  const refusals: [number, string, string | RegExp][] = [
    [409, "", "Website sign-in needs your Velmura PIN. Set one in Settings → Account first."],
    [429, "", "Too many tries. Wait ten minutes, then try again."],
    [429, "pin_locked", /^Too many wrong PINs/],
    [403, "pin_wrong", /^That Velmura PIN is not right/],
    [500, "", unreached],
  ];
  for (const [status, error, sentence] of refusals) {
    relay.test.answer("/api/code/enrol-ticket", status, { error });
    expect(await website.turnOnWebSignIn("314159")).toMatch(sentence);
  }
  relay.test.answer("/api/code/enrol-ticket", 200, { ticket: "t" });
  // The ticket is granted but the key refused. Nothing may be kept on either device, because the
  // key is stored only after the relay has taken it.
  relay.test.answer("/api/board/code/web-key", 500, failed);
  expect(await website.turnOnWebSignIn("314159")).toBe(unreached);
  expect(await state()).toEqual([off, off]);

  relay.test.answer("/api/board/code/web-key", 200);
  // A lost reply mustn't surface as a failure. The key is made before `insist` starts, so a
  // repeated attempt carries the same key with a new ticket.
  relay.test.withholdReply("/api/board/code/web-key", 502);
  expect(await website.turnOnWebSignIn("314159")).toBeUndefined();
  const key = await a.app.secureStore.webKey.read();
  // Twenty random bytes in base64: seven groups of up to three bytes, four characters each, make
  // 28.
  expect(key).toHaveLength(28);
  expect(await state()).toEqual([
    [true, true, key],
    [true, true, key],
  ]);

  const ids = () => website.webSessions?.map(({ id }) => id);
  // The entry without an id is dropped, as it couldn't be ended on its own. That leaves a, b and
  // c.
  relay.test.answer("/api/board/web/sessions", 200, {
    sessions: [{ id: "a" }, {}, { id: "b" }, { id: "c" }],
  });
  await website.loadWebSessions();
  expect(await website.endWebSessions("b")).toBeUndefined();
  expect(ids()).toEqual(["a", "c"]);
  relay.test.answer("/api/board/web/sessions", 500, failed);
  expect(await website.endWebSessions()).toBe(unreached);
  // A failed load is only logged, and the list from before stays.
  await website.loadWebSessions();
  expect(ids()).toEqual(["a", "c"]);
  relay.test.answer("/api/board/web/sessions", 200);
  expect(await website.endWebSessions()).toBeUndefined();
  expect(ids()).toEqual([]);

  relay.test.answer("/api/board/code/web-key", 500, failed);
  expect(await website.turnOffWebSignIn()).toBe(unreached);
  // The key is forgotten only once the relay has agreed, so a refusal leaves everything on.
  expect((await state())[0]).toEqual([true, true, key]);
  relay.test.answer("/api/board/code/web-key", 200);
  // The lock closes before the relay has answered.
  const answer = relay.test.holdRequests("/api/board/code/web-key");
  const turningOff = website.turnOffWebSignIn();
  await a.clock.settle();
  a.app.appLock.appLockEnabled = true;
  await a.app.appLock.lockNow();
  answer();
  expect(await turningOff).toBeUndefined();
  // The tablet can be told only after this. The message reads the stored key when it is sent, not
  // when sign-in was turned off, and by then there is none.
  await a.app.appLock.unlock();
  expect(await state()).toEqual([off, off]);
});

test("whether sign-in was turned off before the line died shows once the line is back", async () => {
  const [a] = await phones(1, { registered: true });
  await a.app.accountPin.setVelmuraPin("314159");
  const { website } = a.app;
  expect(await website.turnOnWebSignIn("314159")).toBeUndefined();
  const release = a.relay.test.holdRequests("/api/board/code/web-key");
  const turningOff = website.turnOffWebSignIn();
  await a.clock.settle();
  // The request is already under way when the line dies, so the phone can't know whether it was
  // carried out.
  a.wire.refuse();
  release();
  await a.clock.skip(seconds(30));
  expect(await turningOff).toContain("may have been done");
  a.wire.mend();
  // The uncertain outcome also cleared the mark that the code was settled. Once the line is back
  // the relay is asked again, and its answer sets `webSignInOn`.
  await a.clock.skip(minutes(2));
  expect(website.webSignInOn).toBe(false);
});
