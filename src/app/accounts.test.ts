/*
 * Takes whole phones from the test helpers through wiping, logging out, locking and deleting, and
 * looks at what is left on the disk, at the relay and in the application. Wiping or changing
 * accounts puts a new application into `phone.app`. So the tests read `phone.app` again after such
 * a step, and what they took from it earlier belongs to the application before. `clock.settle()`
 * lets messages and connections arrive before anything is compared.
 */
import { expect, test } from "vitest";
import { friends } from "../../test/friends.ts";
import { phones } from "../../test/phone.ts";
import { shaHex } from "../crypto/primitives.ts";
import type { Platform } from "../platform/platform.ts";
import { unknownIdentity } from "../security/restore.ts";

/** All that the accounts have on the disk, by where it lies. */
async function stored({ files, secrets }: Platform): Promise<Map<string, string>> {
  // Secrets are kept with their values and files with a hash of their content, so two of these
  // maps show what was changed and not only what is gone.
  const found = new Map(await secrets.readAll());
  const lookInto = async (folder: string): Promise<void> => {
    for (const { name, kind } of await files.list(folder)) {
      const path = `${folder}/${name}`;
      // Paths with "diagnostics" in them, and those that end in "secrets", are passed over, so no
      // comparison here says anything about them.
      if (/diagnostics|secrets$/.test(path)) continue;
      if (kind === "folder") await lookInto(path);
      else found.set(path, shaHex(String(await files.read(path))));
    }
  };
  for (const folder of [files.documents, files.support]) await lookInto(folder);
  return found;
}

test("a wipe takes all of one account and nothing of another, without a relay and past what fails", async () => {
  const [phone] = await phones(1, { registered: true });
  const { platform, program, relay } = phone;
  const { files } = platform;
  const { url } = relay;
  // From here on a second account is open, and `slot` below is the one that is wiped. The first
  // must come through untouched.
  await phone.app.accounts.addAccountFromSignedIn();
  await phone.register();
  const { slot, storage } = phone.app;
  await storage.sealAndWrite("media", "a.enc", new Uint8Array(9));
  const history = `${files.support}/velmura_messages-${slot}.db`;
  // A copy that was set aside lies under another name than the history itself, and has to go with
  // it.
  await files.write(`${history}.aside.1`, new Uint8Array(9));
  const before = await stored(platform);

  const { remove } = files;
  // Only the history can't be removed. Everything else goes to the real method, called on `files`
  // because it was taken off its object.
  files.remove = async (path) => {
    if (path === history) throw new Error("it is locked");
    await remove.call(files, path);
  };
  await relay.stop();
  const { accounts } = phone.app;
  const wipes = await Promise.allSettled([accounts.deleteIdentity(), accounts.deleteIdentity()]);
  // The error comes only after the wipe has gone on past it, so both calls reject and the rest is
  // still erased.
  expect(wipes.map((wipe) => "reason" in wipe && wipe.reason.message)).toEqual(Array(2).fill("it is locked"));

  const { identity, onboarding } = phone.app;
  expect([phone.app.slot, identity, onboarding.onboarded]).toEqual([slot, undefined, false]);
  expect(await phone.app.secureStore.relayUrl.read()).toBe(url);
  const after = await stored(platform);
  const unchanged = [...before.keys()].filter((where) => before.get(where) === after.get(where));
  // The new application uses the same slot and some of the same names, so a name proves nothing:
  // the content has to differ.
  expect(unchanged.filter((where) => where.includes(slot))).toEqual([]);
  // All but the file that was locked belongs to the empty application that is open now.
  const left = [...after.keys()].filter((where) => where.includes(slot));
  // Leaves what follows the last slash or colon, so `support/boot-x.hint` becomes `boot-x.hint`.
  expect(left.map((where) => where.replace(/.*[/:]/, "")).sort()).toEqual([
    `boot-${slot}.hint`,
    "velmura.npk",
    "velmura.relay_url",
    `velmura_messages-${slot}.db`,
  ]);
  const others = [...before.keys()].filter((where) => !where.includes(slot) && !where.includes("g:accounts"));
  expect(others.filter((where) => !unchanged.includes(where))).toEqual([]);
  // The lengths have to match too, so this also shows that the wiped account is off the list.
  expect(program.accountSlots.entries).toMatchObject([{ slot: "" }]);
});

test("whoever logs out finds the account again, and one that isn't open can be removed", async () => {
  const [phone] = await phones(1);
  // A sentence tells why it was refused, and undefined means that it was done.
  expect(await phone.app.accounts.logOut()).toBe("There is no account to log out of.");
  await phone.register();
  // Read before the second account opens, as `phone.app` is another application afterwards.
  const { relayAccountId } = phone.app;
  await phone.app.accounts.addAccountFromSignedIn();
  await phone.register();
  const { slot } = phone.app;
  expect(await phone.app.accounts.logOut()).toBeUndefined();
  const { program } = phone;
  expect([program.accountSlots.showChooser, phone.app.identity]).toEqual([true, undefined]);

  const [first, second] = phone.app.accounts.accountsOnPhone;
  expect([first?.accountId, second?.slot]).toEqual([relayAccountId, slot]);
  if (second) await phone.app.accounts.removeAccountFromPhone(second);
  expect([...(await stored(phone.platform)).keys()].filter((where) => where.includes(slot))).toEqual([]);
  await phone.app.accounts.switchToAccount(first?.slot ?? "");
  await phone.clock.settle();
  expect([phone.app.relayAccountId, phone.app.link.channelJoined]).toEqual([relayAccountId, true]);
});

test("an account is deleted at the relay before it is here, and only with its PIN", async () => {
  const [phone] = await phones(1, { registered: true });
  const { accountPin, accounts, onboarding } = phone.app;
  const words = onboarding.recoveryPhrase.join(" ");
  expect(await accountPin.setVelmuraPin("314159")).toBeUndefined();
  // Makes the application forget that there is a PIN. It then asks the relay without one, is
  // refused, and so learns of it again.
  accountPin.accountPinSet = false;
  expect(await accounts.deleteAccountEverywhere()).toBe("Enter your Velmura PIN.");
  expect(accountPin.accountPinSet).toBe(true);
  expect(await accounts.deleteAccountEverywhere({ pin: "271828" })).toContain("not right");
  expect(onboarding.onboarded).toBe(true);

  expect(await accounts.deleteAccountEverywhere({ pin: "314159" })).toBeUndefined();
  expect(phone.app.onboarding.onboarded).toBe(false);
  // The session went with the account, so this returns before the relay is asked.
  expect(await phone.app.accounts.deleteAccountEverywhere()).toContain("no account session");
  // Shows that the relay has forgotten the account too: the right words no longer lead to
  // anything.
  expect(await phone.app.recovery.restoreFromPhrase(words)).toBe(unknownIdentity);
});

test("behind the lock nothing is left to read, and what came meanwhile is there once afterwards", async () => {
  const { a, b, atA, atB } = await friends();
  b.app.outgoing.sendMessage(atB, "before");
  await a.clock.settle();
  const { accounts, conversations, link, sessions, storeBoot } = a.app;
  await accounts.teardownSession();
  expect([a.app.identity, conversations.all, sessions.liveSessions.size]).toEqual([undefined, [], 0]);
  b.app.outgoing.sendMessage(atB, "meanwhile");
  await a.clock.settle();

  // Undoes the lock step by step. The channel comes last, so that "meanwhile" arrives when keys
  // and history are back.
  a.app.identity = await accounts.storedIdentity();
  await storeBoot.initStore();
  await link.connectChannel();
  await a.clock.settle();
  const chat = conversations.byId(atA.contact.id);
  expect(chat?.messages.map(({ text }) => text)).toEqual(["before", "meanwhile"]);
});

test("calls end first, as long as the other side can be told", async () => {
  const [phone] = await phones(1, { registered: true });
  const told: boolean[] = [];
  // `deleteIdentity` has to be last, since it leaves no account for another round.
  for (const leave of ["teardownSession", "addAccountFromSignedIn", "deleteIdentity"] as const) {
    // The round before closed the session or opened another account, so each begins on the first
    // account with a new application.
    await phone.program.accountSlots.setActive("", true);
    await phone.program.restart();
    await phone.clock.settle();
    const { accounts, link, notices } = phone.app;
    const ends: boolean[] = [];
    // Notes whether the channel was still joined when the call ended. Hanging up after
    // disconnecting would give false.
    Object.assign(notices, { hangUp: () => ends.push(link.channelJoined) });
    await accounts[leave]();
    // A way out that never hangs up counts as false as well.
    told.push(ends[0] ?? false);
  }
  expect(told).toEqual([true, true, true]);
});
