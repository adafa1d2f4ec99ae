/*
 * Drives a phone back and forth between its real account and the quiet session, and compares what
 * the chats hold on either side. Most tests start from `armed`, which leaves one text from before
 * the chat was chosen and one from after it. `switchOver` goes whichever way is due, so the calls
 * made so far tell which session is open. Each change puts a new application in `a.app`, which
 * therefore has to be read again afterwards, while waits end by moving `a.clock` on.
 */
import { expect, test } from "vitest";
import { minutes } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { armLock } from "#test/media.ts";
import type { Phone } from "#test/phone.ts";
import { armQuietSwitch, switchOver } from "#test/quiet.ts";
import { layersOf } from "../window/layer-rules.ts";

/**
 * Has to match the text that `armQuietSwitch` sets up, since the tests look for it word for word
 * in the chat.
 */
const alert = "Running late, will call you later.";
/**
 * The real PIN once `armLock` has run. None of the guesses below may be equal to it.
 */
const pin = "739184";

/**
 * Keeps the order and any duplicates, so a comparison also finds a text that was stored twice or
 * in the wrong place.
 */
async function textsAt(phone: Phone, other: Phone): Promise<string[]> {
  return (await storedAt(phone, other)).map(({ text }) => text);
}

/** The first has chosen their chat with the second, who is also the one to be told. */
async function armed() {
  const { a, b, atA } = await friends();
  await say(a, b, "before");
  // The quiet history begins with this choice. "before" therefore stays in the real chat alone,
  // and "after" is in both, which is what the expected lists below rest on.
  await armQuietSwitch(a, [atA], atA);
  await a.clock.skip(1000);
  await say(b, a, "after");
  await a.clock.skip(1000);
  return { a, b };
}

test("the alert reaches its reader once, lies in the real chat only, and leaves the session usable", async () => {
  const { a, b } = await armed();
  const logged = a.log.length;
  // Counts what the relay was handed for b from either session. One more than before the switch
  // leaves room for the alert only, so "written under duress" can't have gone out.
  const sentToB = () => a.relay.test.received.filter(({ to }) => to[0] === b.app.relayAccountId).length;
  const sent = sentToB();
  await switchOver(a);
  expect(a.app.quiet.decoyActive).toBe(true);
  expect(await textsAt(a, b)).toEqual(["after"]);
  expect(await textsAt(b, a)).toEqual(["before", "after", alert]);

  await say(a, b, "written under duress");
  await say(b, a, "are you all right?");
  await a.clock.skip(minutes(20));
  expect(await textsAt(a, b)).toEqual(["after", "written under duress"]);
  expect(sentToB()).toBe(sent + 1);
  // The dot doesn't match a line break and there is no `m` flag, so the pattern fits a single
  // line. The quiet session may add nothing to the real log between "locked" and "unlocked".
  expect(a.log.slice(logged).join("\n")).toMatch(/^.*\[security\] locked .*$/);

  await switchOver(a);
  await say(a, b, "all is well");
  // What b asked during the quiet session arrives after the way back, behind the alert. "written
  // under duress" is missing on both sides, as it stays in the quiet history.
  const all = ["before", "after", alert, "are you all right?", "all is well"];
  expect([await textsAt(a, b), await textsAt(b, a)]).toEqual([all, all]);
  expect(a.log[logged + 1]).toContain("[security] unlocked");
});

test("a chat that is taken out on a full disk stays listed until there is room, and then leaves by itself", async () => {
  const { a, b } = await armed();
  const { id } = chatOf(a, b).contact;
  a.disk.fill();
  await expect(a.app.quiet.setDuressVisible(id, false)).rejects.toThrow("full");
  // A minute on a disk that is still full changes nothing. Dropping the id now would claim that
  // the chat is gone while its texts are still there. Once there is room, another minute is enough
  // without a second call.
  await a.clock.skip(minutes(1));
  expect(a.app.quiet.decoyVisible).toEqual([id]);
  a.disk.free();
  await a.clock.skip(minutes(1));
  expect(a.app.quiet.decoyVisible).toEqual([]);
  await switchOver(a);
  expect(a.app.conversations.byId(id)).toBeUndefined();
});

test("what a kill kept from being deleted isn't in the quiet session, and what is sent right after unlocking is", async () => {
  const { a, b } = await armed();
  // This is "after", the one text that the quiet history holds, so an empty list below means that
  // it is gone there too.
  const [message] = chatOf(a, b).messages.slice(-1);
  if (!message) throw new Error("no message");
  // With the lock armed, the start after the kill stops before the real history is opened. The
  // deletion is then still pending, and the switch itself has to finish it in the quiet history.
  await armLock(a);
  await a.app.messages.deleteForMe(chatOf(a, b), message);
  await a.kill();
  await a.start();
  // The pattern is tapped on the lock, before the real history was opened.
  await switchOver(a);
  expect(await textsAt(a, b)).toEqual([]);
  // It gets the id of the one that was deleted, and is there again after a restart on which nobody unlocks.
  await a.app.outgoing.sendMessage(chatOf(a, b), "written here");
  // The switch after this restart goes through the pending deletions again. The time of the
  // message is compared as well as its id, which is what keeps "written here" from being deleted
  // in place of the old one.
  await a.restart();
  await switchOver(a);
  expect(await textsAt(a, b)).toEqual(["written here"]);
  await switchOver(a);
  // Not awaited yet, so that the next message is sent as soon as the store is open and while
  // unlocking still goes on. It must reach the quiet history even then.
  const unlocking = a.app.appLock.unlock();
  await a.app.until(() => a.app.storeBoot.isOpen);
  await a.app.outgoing.sendMessage(chatOf(a, b), "back again");
  await unlocking;
  await a.clock.settle();
  await switchOver(a);
  expect(await textsAt(a, b)).toEqual(["written here", "back again"]);
});

test("what is written in the quiet session is neither replaced nor changed by what happens in the real chat", async () => {
  const { a, b, atA } = await friends();
  // These three are older than the choice and stay in the real chat. The quiet chat gets three of
  // its own below, so messages of the two histories may share an id.
  for (const text of ["one", "two", "three"]) await say(a, b, text);
  await armQuietSwitch(a, [atA]);
  await switchOver(a);
  for (const text of ["four", "five", "six"]) await say(a, b, text);
  await switchOver(a);
  // Edits the real messages while "four" to "six" lie in the quiet history. A change carried over
  // by id alone could overwrite those.
  for (const message of chatOf(a, b).messages.filter(({ mine }) => mine))
    await a.app.messages.editMessage(chatOf(a, b), message, "for nobody else");
  for (const text of ["seven", "eight"]) await say(a, b, text);
  await switchOver(a);
  expect(await textsAt(a, b)).toEqual(["four", "five", "six", "seven", "eight"]);
  // The two sessions now take turns at writing, and the quiet history has to keep the order in
  // which things were written: "eight" from the real chat, "nine" from the quiet one, "ten" from
  // the real one again.
  await say(a, b, "nine");
  await switchOver(a);
  await say(a, b, "ten");
  await switchOver(a);
  expect((await textsAt(a, b)).slice(-3)).toEqual(["eight", "nine", "ten"]);
});

test("the alert also leaves from a start that was never unlocked", async () => {
  const { a, b } = await armed();
  await armLock(a);
  await a.restart();
  await switchOver(a);
  // No lock lies over the quiet session, although the real account was still locked when the
  // pattern came.
  expect(layersOf(a.app)).toEqual(["main"]);
  expect(await textsAt(b, a)).toEqual(["before", "after", alert]);
});

// Each row names a hindrance and brings it about. The switch waits for the alert before it
// replaces the application, so one that can't be delivered must not hold it up.
test.for([
  ["there is no network", (a: Phone) => a.wire.cut()],
  ["the relay doesn't answer", (a: Phone) => a.wire.swallow()],
  [
    "its reader is blocked",
    (a: Phone, b: Phone) => a.app.blocks.setBlocked(b.app.relayAccountId ?? "", true),
  ],
] as const)("no alert is kept, and the switch goes on, when %s", async ([, spoil]) => {
  const { a, b } = await armed();
  await spoil(a, b);
  await switchOver(a);
  expect(a.app.quiet.decoyActive).toBe(true);
  await switchOver(a);
  // Looked for in the real chat, where an alert that was kept would give itself away.
  expect(await textsAt(a, b)).not.toContain(alert);
});

test("the way back leads through the lock, and the real PIN or the words end a locked quiet session", async () => {
  const { a, b } = await armed();
  // Read while the real account is open, because the quiet session doesn't have the words.
  const words = a.app.onboarding.recoveryPhrase.join(" ");
  await armLock(a);
  await switchOver(a);
  await switchOver(a);
  // The pattern alone opens nothing real: the account is back behind its lock, and no chat is
  // loaded yet.
  expect([a.app.quiet.decoyActive, a.app.appLock.locked, a.app.conversations.all]).toEqual([false, true, []]);

  // Both are functions so that `a.app` is read when they run, by which time it is the quiet
  // application. The second round starts from the real account that the first one opened.
  for (const open of [
    () => a.app.appLock.tryUnlockWithPin(pin),
    () => a.app.appLock.tryUnlockWithPhrase(words),
  ]) {
    await switchOver(a);
    await a.app.appLock.lockNow();
    expect(await a.app.appLock.tryUnlockWithPin("111222")).toBe(false);
    expect(await a.app.appLock.tryUnlockWithPhrase("not the words")).toBe(false);
    expect(await open()).toBe(true);
    await a.clock.settle();
    expect([a.app.quiet.decoyActive, a.app.connection.channelJoined]).toEqual([false, true]);
    expect(await textsAt(a, b)).toContain("before");
  }
});

test("somebody else at the lock of the quiet session is shown what a start would show, and the secret still opens it", async () => {
  const { a, b } = await armed();
  await a.app.quiet.setDuressSecret("502816");
  await armLock(a);
  // A second account is needed for the chooser to have a choice to offer, hence the two entries
  // expected below.
  await a.app.accounts.addAccountFromSignedIn();
  await a.register();
  await a.app.accounts.switchFromSignedIn("");
  // The attempt is awaited only after the clock has moved on, so that a wait inside it can end.
  const typeSecret = async () => {
    const opened = a.app.appLock.tryUnlockWithPin("502816");
    await a.clock.skip(1000);
    expect([await opened, a.app.quiet.decoyActive]).toEqual([true, true]);
  };
  await typeSecret();
  await a.app.appLock.lockNow();
  await a.app.accounts.askWhoIsThere();
  // Taken from the program after the quiet session is over, since that has a list of its own which
  // knows of no other account.
  const { accountSlots } = a.program;
  expect([a.app.quiet.decoyActive, accountSlots.showChooser, accountSlots.entries.length]).toEqual([
    false,
    true,
    2,
  ]);
  await a.app.accounts.switchToAccount("");
  expect(a.app.appLock.locked).toBe(true);
  await typeSecret();
  expect(await textsAt(a, b)).toEqual(["after"]);
});

test("PINs that are guessed in the quiet session count in the real one", async () => {
  const { a } = await armed();
  await armLock(a);
  await switchOver(a);
  await a.app.appLock.lockNow();
  for (const guess of ["111222", "111333", "111444"]) await a.app.appLock.tryUnlockWithPin(guess);
  await a.clock.settle();
  // The restart brings up the real account from what is stored, so the lockout can't be left over
  // from the memory of the quiet session.
  await a.restart();
  expect(a.app.appLock.pinLockoutRemainingMs).toBeGreaterThan(0);
});

test("whoever has seen the pattern gains no further tries at the PIN by it", async () => {
  const { a } = await armed();
  await armLock(a);
  await a.app.appLock.lockNow();
  for (const guess of ["111222", "111333", "111444"]) await a.app.appLock.tryUnlockWithPin(guess);
  // There and back again. Both ways build a fresh application, and neither may start the count of
  // wrong PINs afresh.
  await switchOver(a);
  await switchOver(a);
  expect(a.app.appLock.pinLockoutRemainingMs).toBeGreaterThan(0);
});

test("the words can't be given to the quiet session, which passes for a linked device that is offline", async () => {
  const { a } = await armed();
  const words = a.app.onboarding.recoveryPhrase.join(" ");
  await switchOver(a);
  const { devices } = a.app;
  // These twelve words form a valid phrase, so a check of the form alone would let them pass.
  expect(await devices.takeWords(`${"abandon ".repeat(11)}about`)).toContain("not the 12 words");
  expect(await devices.takeWords(words)).toContain("could not be reached");
  expect([devices.linkedWithoutWords, a.app.quiet.decoyActive]).toEqual([true, true]);
});

test("a PIN that is chosen in the quiet session opens that, but never the real account", async () => {
  const { a, b } = await armed();
  const theirs = "502816";
  await armLock(a);
  await switchOver(a);
  await a.app.accountPin.setVelmuraPin(theirs);
  expect(await a.app.appLock.verifyAppPin(theirs)).toBe(true);
  await a.app.appLock.lockNow();
  // One wrong try comes first. The count is still 1 after the quiet PIN has worked, so that PIN
  // doesn't clear the failures.
  await a.app.appLock.tryUnlockWithPin("111222");
  expect(await a.app.appLock.tryUnlockWithPin(theirs)).toBe(true);
  expect([await textsAt(a, b), a.app.appLock.pinFailures]).toEqual([["after"], 1]);

  // Switched off in the quiet session only. After the restart the real lock is still on, and the
  // PIN chosen there doesn't open it.
  await a.app.appLock.setAppLockEnabled(false);
  await a.restart();
  expect([await a.app.appLock.tryUnlockWithPin(theirs), a.app.appLock.locked]).toEqual([false, true]);
});

test("a person who is added in the quiet session brings nothing along from the real account, until they are chosen", async () => {
  const { a, b, atA } = await friends();
  const account = b.app.relayAccountId ?? "";
  a.app.handles.learnStatus(account, "At the sea");
  await switchOver(a);
  await a.app.contacts.addContact("Suspect", "", account);
  // What is handed over is worked out anew at each entry. The second entry finds b's chat in the
  // quiet history, but it isn't among the listed ones, so the status stays behind.
  await switchOver(a);
  await switchOver(a);
  expect(a.app.rows.peerStatuses.get(account)).toBeUndefined();

  await switchOver(a);
  // Now the same chat is listed, and the next entry brings the status and the new text along.
  await armQuietSwitch(a, [atA]);
  await say(b, a, "chosen");
  await switchOver(a);
  expect([a.app.handles.statusOf(account), await textsAt(a, b)]).toEqual(["At the sea", ["chosen"]]);
});

test("a secret that is typed at the lock opens the quiet session, and can't be the PIN or the words", async () => {
  const { a } = await armed();
  const { appLock, onboarding, quiet } = a.app;
  await armLock(a);
  // In the order of the answers below: " abc " has five characters but only three without the
  // spaces, then come the PIN, the words in capitals with double spaces, and a secret that is
  // accepted.
  const tries = [" abc ", pin, onboarding.recoveryPhrase.join("  ").toUpperCase(), "502816"];
  expect(await Promise.all(tries.map((secret) => quiet.setDuressSecret(secret)))).toEqual([
    "Use at least 4 characters.",
    "Choose something else.",
    "That is your recovery phrase. Choose something else.",
    undefined,
  ]);
  await appLock.lockNow();
  const opened = appLock.tryUnlockWithPin("502816");
  await a.clock.skip(1000);
  expect(await opened).toBe(true);
  expect([a.app.quiet.decoyActive, a.app.appLock.locked]).toEqual([true, false]);
});

test("a quiet history that can't be opened gives an empty session, from which the pattern leads back", async () => {
  const { a, b } = await armed();
  const { files } = a.platform;
  await a.app.appLock.close();
  await files.remove(`${files.support}/velmura_messages_b.db`);
  // A folder under the name of the database makes opening it fail, whereas a missing file might
  // simply be created again.
  await files.makeFolder(`${files.support}/velmura_messages_b.db`);
  await a.app.quiet.setDuressContact("");
  await switchOver(a);
  expect([a.app.quiet.decoyActive, layersOf(a.app)]).toEqual([true, ["main"]]);
  await switchOver(a);
  expect(await textsAt(a, b)).toEqual(["before", "after"]);
});

test("the pattern doesn't save a lost device from being erased", async () => {
  const { a } = await armed();
  const { devices, lost, quiet } = a.app;
  // Left running on purpose, so that the pattern comes in the middle of the erasing, once the
  // phase is "securing".
  const erased = lost.onLostFlag({
    targets: [devices.deviceId ?? ""],
    proof: (await lost.lostProof()) ?? "",
  });
  await a.app.until(() => a.program.lostRun.lostPhase === "securing");
  await Promise.all([erased, quiet.switchDuress(), a.clock.skip(minutes(1))]);
  await a.restart();
  // Without the words in the store after a restart, the erasing went through to the end despite
  // the switch.
  expect(await a.app.secureStore.mnemonic.read()).toBeUndefined();
});

test("deleting the identity in the quiet session costs the real account nothing", async () => {
  const { a, b } = await armed();
  await switchOver(a);
  // Ends the identity that the quiet session shows. A new one is begun in its place, still inside
  // the quiet session and without any chat.
  await a.app.accounts.deleteIdentity();
  await Promise.all([a.app.onboarding.quickStart(), a.clock.skip(minutes(1))]);
  expect([a.app.quiet.decoyActive, a.app.conversations.all]).toEqual([true, []]);
  await switchOver(a);
  // Starts the real account from what is stored, which shows that its chats and its registration
  // outlived the deletion.
  await a.restart();
  expect(await textsAt(a, b)).toEqual(["before", "after", alert]);
  expect(a.app.connection.channelJoined).toBe(true);
});
