/*
 * Runs whole phones against a test relay to check what becomes of an account's data, tokens and
 * open application when accounts are added, switched, logged out of, wiped or deleted everywhere.
 * The wipe tests build on a phone with two accounts and a snapshot of its disk, and compare a
 * later snapshot with it. Failures and interruptions are staged by replacing platform methods,
 * holding relay requests or killing the phone. A switch or a wipe opens the application anew, so
 * `phone.app` has to be read again afterwards; whatever was taken out of it before belongs to the
 * closed one.
 */
import { once } from "node:events";
import { cp } from "node:fs/promises";
import { expect, onTestFinished, test } from "vitest";
import { fromUtf8 } from "#crypto/primitives/encoding.ts";
import { shaHex } from "#crypto/primitives/primitives.ts";
import { unknownIdentity } from "#features/security/onboarding/restore.ts";
import { keptRoom } from "#platform/database.ts";
import type { Platform, Task } from "#platform/platform.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { friends } from "#test/friends.ts";
import { linkedTo, scan } from "#test/linked.ts";
import { armLock } from "#test/media.ts";
import { Phone, phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { batchPicture } from "#test/send-media.ts";

/** All that the accounts have on the disk, by where it lies. */
async function stored({ files, secrets }: Platform): Promise<Map<string, string>> {
  // Secrets and files share one map, so a single comparison covers both.
  const found = new Map(await secrets.readAll());
  const lookInto = async (folder: string): Promise<void> => {
    for (const { name, kind } of await files.list(folder)) {
      const path = `${folder}/${name}`;
      if (/diagnostics|secrets$/.test(path)) continue;
      // A file is kept as a hash, so that changed content shows up as well as a missing file. The
      // greedy pattern cuts off whatever precedes the last "documents" or "support":
      // "/tmp/x/support/tasks.json" becomes "support/tasks.json". Snapshots of phones that live in
      // different folders can thus be compared.
      if (kind === "folder") await lookInto(path);
      else found.set(path.replace(/.*(?=documents|support)/, ""), shaHex(String(await files.read(path))));
    }
  };
  for (const folder of [files.documents, files.support]) await lookInto(folder);
  return found;
}

/** A phone whose second account is open, and what was on its disk. */
async function withTwoAccounts() {
  const [phone] = await phones(1, { registered: true });
  await phone.app.accounts.addAccountFromSignedIn();
  await phone.register();
  const { slot, storage } = phone.app;
  await storage.sealAndWrite("media", "a.enc", new Uint8Array(9));
  const { files } = phone.platform;
  const history = `${files.support}/velmura_messages-${slot}.db`;
  await files.write(`${history}.aside.1`, new Uint8Array(9));
  // The task is so far in the future that it can't fall due during a test. Only the wipe can take
  // it off the list.
  await phone.platform.tasks.schedule({ name: "pin_reset_ready", slot, at: Number.MAX_SAFE_INTEGER });
  // Taken last, so that it holds the files and the task made above.
  const before = await stored(phone.platform);

  /** The other account isn't taken for a newcomer's. Gives what else lies there. */
  async function leftOnDisk({ app, platform, program }: Phone): Promise<string[]> {
    expect([program.accountSlots.showChooser, app.identity]).toEqual([true, undefined]);
    // Arrays must match in length too, so the first account has to be the only one still listed.
    expect(program.accountSlots.entries).toMatchObject([{ slot: "" }]);
    const after = await stored(platform);
    // A key that has vanished counts as changed as well, since its later value is undefined.
    const changed = [...before.keys()].filter((where) => before.get(where) !== after.get(where));
    const shared = ["flv:beta:g:accounts", "flv:beta:g:signed_in", "support/tasks.json"];
    // Outside the wiped slot, only the lists that both accounts share may differ. Any other
    // difference means that the wipe touched the remaining account.
    expect(changed.filter((where) => !where.includes(slot) && !shared.includes(where))).toEqual([]);
    const tasks = JSON.parse(fromUtf8(await platform.files.read(`${platform.files.support}/tasks.json`)));
    expect(tasks.filter((task: Task) => task.slot === slot)).toEqual([]);
    const left = [...after.keys()].filter((where) => where.includes(slot));
    // Something old with the slot in its name may stay only if its content has changed. A file
    // that can't be removed must therefore at least not keep what it held.
    expect(left.filter((where) => before.has(where) && !changed.includes(where))).toEqual([]);
    return left.map((where) => where.replace(/.*[/:]/, ""));
  }
  return { phone, history, leftOnDisk };
}

test("no connection shows the relay that two accounts are the same person's", async () => {
  const [phone] = await phones(1, { registered: true });
  // Drops what was heard during the registration, so that only traffic from here on is compared.
  phone.wire.heard = new Map();
  const first = phone.app.slot;
  const tokens = [await phone.app.secureStore.token.read()];
  await phone.app.accounts.addAccountFromSignedIn();
  await phone.register();
  tokens.push(await phone.app.secureStore.token.read());
  await phone.app.accounts.switchFromSignedIn(first);
  await phone.clock.settle();
  const heard = [...phone.wire.heard.values()];
  const told = tokens.map((token = "none") => heard.filter((sent) => sent.includes(token)));
  // Both tokens must have been heard, or the empty overlap checked next would prove nothing.
  expect(told.map(({ length }) => length > 0)).toEqual([true, true]);
  expect(told[0]?.filter((sent) => told[1]?.includes(sent))).toEqual([]);
});

test("once a work account is added, the user's own asks for its PIN at each start", async () => {
  const [phone] = await phones(1, { registered: true });
  await phone.app.accountPin.setVelmuraPin("314159");
  // Beginning a new slot turns the lock on for accounts on this computer that have a PIN and no
  // lock yet. The restart below shows that this was saved and not just set in memory.
  await phone.app.accounts.startOrgAccount((slot) => ({ slot, mode: "create", name: "Acme", sector: "ngo" }));
  await phone.app.accounts.switchFromSignedIn("");
  await phone.restart();
  expect(phone.app.appLock.locked).toBe(true);
});

test("a wipe takes all of one account and nothing of another, without a relay and past what fails", async () => {
  const { phone, history, leftOnDisk } = await withTwoAccounts();
  const { files } = phone.platform;
  const { remove } = files;
  files.remove = async (path) => {
    if (path === history) throw new Error("it is locked");
    // Called on `files`, because the method was taken off its object.
    await remove.call(files, path);
  };
  await phone.relay.stop();
  const { accounts } = phone.app;
  // The second call joins the deletion already under way instead of starting another, so both give
  // the same result: false, because the history stayed.
  expect(await Promise.all([accounts.deleteIdentity(), accounts.deleteIdentity()])).toEqual([false, false]);
  // This is still the application of the wiped account, which has ended. Remembering must do
  // nothing there, or the account would be listed again and the check of the entries would fail.
  await accounts.rememberAccount();
  expect(await leftOnDisk(phone)).toEqual([history.replace(/.*[/]/, "")]);
  expect(phone.app.snacks.shown?.message).toContain("couldn't be deleted");
});

test.for(["open", "logged out"])(
  "what another program has open of an account that is deleted while it is %s goes with a later start",
  async (how) => {
    const { phone } = await withTwoAccounts();
    const { files } = phone.platform;
    const older = `${files.documents}/velmura_media`;
    const { accounts, slot, storage } = phone.app;
    await files.makeFolder(older);
    await files.write(`${storage.dirFor("tmp")}/1_letter.pdf`, new Uint8Array(9));
    if (how === "logged out") await accounts.logOut();
    const { remove } = files;
    files.remove = async (path) => {
      // Both the older folder and everything below the account's own root refuse to go, so the
      // first attempt has to leave something behind.
      if (path === older || path.startsWith(storage.root)) throw new Error("it is locked");
      await remove.call(files, path);
    };
    // After a log-out the list holds both accounts, and the loop below removes one after the
    // other. Removing the last restarts the program, which is why `phone.app` is read afresh on
    // each pass.
    const remaining = phone.app.accounts.accountsOnPhone;
    if (how === "open") await accounts.deleteIdentity();
    else for (const entry of remaining) await phone.app.accounts.removeAccountFromPhone(entry);
    expect(phone.app.snacks.shown?.message).toContain("couldn't be deleted");
    if (how === "open") await phone.app.accounts.switchToAccount("");
    // Nothing is locked from here on, so the next start can finish what the first attempt left.
    files.remove = remove;
    await phone.restart();
    const names = (await phone.platform.files.list(files.documents)).map(({ name }) => name);
    expect(names).not.toContain(`velmura-${slot}`);
    // Only in this case have all accounts been removed. In the other the first account is still
    // there, and nothing is claimed about this folder.
    if (how === "logged out") expect(names).not.toContain("velmura_media");
  },
);

test("the program stops running without its window once the last account is wiped, and keeps nothing of the disk", async () => {
  const { phone } = await withTwoAccounts();
  const { background, files } = phone.platform;
  const keepsRoom = async () => (await files.list(files.support)).some(({ name }) => name === keptRoom);
  await phone.clock.skip(minutes(1));
  expect(await keepsRoom()).toBe(true);
  await background.allow(true);
  await phone.app.accounts.deleteIdentity();
  // One account remains, so the permission has to outlast the first wipe.
  expect(await background.status()).toMatchObject({ allowed: true });
  await phone.app.accounts.switchToAccount("");
  // Has to be asked of the newly opened application: the earlier `accounts` object remembers its
  // deletion and would return that result without wiping anything.
  await phone.app.accounts.deleteIdentity();
  expect(await background.status()).toMatchObject({ allowed: false });
  await phone.clock.skip(minutes(1));
  expect(await keepsRoom()).toBe(false);
});

test("a wipe on a full disk takes the keys too, once its deleted history has made room", async () => {
  const { phone, history, leftOnDisk } = await withTwoAccounts();
  const { files } = phone.platform;
  const { remove } = files;
  files.remove = async (path) => {
    await remove.call(files, path);
    // Room appears only once the history is really gone, so whatever the wipe does before that has
    // to cope with a full disk.
    if (path === history) await phone.disk.free();
  };
  // Filled only now, because the setup above needs room to write.
  await phone.disk.fill();
  expect(await phone.app.accounts.deleteIdentity()).toBe(true);
  expect(await leftOnDisk(phone)).toEqual([]);
});

test("a wipe that is cut off goes on with the next start", async () => {
  const { phone, leftOnDisk } = await withTwoAccounts();
  const disks: string[] = [];
  // A copy of the folder at this moment is what a sudden end of the program would leave on the
  // disk.
  const keepDisk = async () => {
    const disk = await emptyFolder();
    await cp(phone.folder, disk, { recursive: true });
    disks.push(disk);
  };
  const { accounts, devices, storage } = phone.app;
  const { files } = phone.platform;
  const { revokeDevice } = devices;
  const { remove } = files;
  // The first copy is taken before the device is revoked, when the account is marked as leaving
  // but nothing of it is erased yet.
  devices.revokeDevice = (id) => keepDisk().then(() => revokeDevice.call(devices, id));
  files.remove = async (path) => {
    // Two more copies catch the wipe halfway, just before the account's folder and its hint are
    // removed.
    if (path === storage.root || path.endsWith(".hint")) await keepDisk();
    await remove.call(files, path);
  };
  await accounts.deleteIdentity();

  // Makes sure that all three moments were reached; with no copies the loop would pass without
  // checking anything.
  expect(disks).toHaveLength(3);
  for (const disk of disks) {
    const again = new Phone(disk, phone.relay, phone.clock, {}, phone.wire);
    // Registered before the start, so that the phone is stopped even when the start or the check
    // fails.
    onTestFinished(() => again.stop());
    await again.start();
    expect(await leftOnDisk(again)).toEqual([]);
  }
});

test("a wipe whose end couldn't be noted leaves whoever comes after it", async () => {
  const [phone] = await phones(1, { registered: true });
  const { secrets } = phone.platform;
  const { remove } = secrets;
  secrets.remove = async (key) => {
    // The mark that a wipe is under way can't be taken away, so it outlives the wipe itself.
    if (key.endsWith("g:leaving")) throw new Error("the disk is full");
    await remove.call(secrets, key);
  };
  await phone.app.accounts.deleteIdentity();
  secrets.remove = remove;
  await phone.register();
  await phone.restart();
  // A start that went by the leftover mark alone would wipe the account that was registered in the
  // meantime.
  expect(phone.app.onboarding.onboarded).toBe(true);
});

test("a kill while an account is deleted everywhere leaves nothing of it after the next start", async () => {
  const { phone, leftOnDisk } = await withTwoAccounts();
  const { accounts, ended } = phone.app;
  // The account is closed by then, and nothing of it is erased yet.
  const killed = once(ended, "abort").then(() => phone.kill());
  // Not awaited, since the program is killed before this can finish.
  accounts.deleteAccountEverywhere();
  await killed;
  await phone.start();
  expect(await leftOnDisk(phone)).toEqual([]);
});

test("whoever logs out finds the account again, and one that isn't open can be removed", async () => {
  const [phone] = await phones(1);
  expect(await phone.app.accounts.logOut()).toBe("There is no account to log out of.");
  await phone.register();
  const { relayAccountId } = phone.app;
  await phone.app.accounts.addAccountFromSignedIn();
  await phone.register();
  const { slot } = phone.app;
  expect(await phone.app.accounts.logOut()).toBeUndefined();
  const { program } = phone;
  expect([program.accountSlots.showChooser, phone.app.identity]).toEqual([true, undefined]);

  // Entries keep the order in which they were first remembered, so the account registered first
  // comes first.
  const [first, second] = phone.app.accounts.accountsOnPhone;
  expect([first?.accountId, second?.slot]).toEqual([relayAccountId, slot]);
  phone.app.log("msg", "of_the_second");
  await phone.restart();
  if (second) await phone.app.accounts.removeAccountFromPhone(second);
  // The removed account's log has to go too: neither the marker written above nor any start of a
  // session may be left.
  expect(await phone.platform.eventLog.export()).not.toMatch(/of_the_second|session_start/);
  expect([...(await stored(phone.platform)).keys()].filter((where) => where.includes(slot))).toEqual([]);
  await phone.app.accounts.switchToAccount(first?.slot ?? "");
  await phone.clock.settle();
  expect([phone.app.relayAccountId, phone.app.connection.channelJoined]).toEqual([relayAccountId, true]);
});

test.each([
  ["its words", "with them"],
  ["its words", "linked"],
  ["a link", "with its words"],
])(
  "when %s would bring an account to a computer on which it is %s already, that one is opened, and has the words",
  async (how, before) => {
    const [other, friend] = await phones(2, { registered: true });
    await other.clock.jump(hours(73));
    const phone = before === "linked" ? await linkedTo(other) : await other.another();
    await phone.app.accounts.addAccountFromSignedIn();
    // The invite is handed to the slot that was just begun. The contact check below shows that it
    // reaches the account that is opened instead.
    phone.app.onboarding.pendingInvite = friend.app.invites.myInvite();
    // The begun slot is noted now, because `phone.app` will stand for the older account once that
    // one is opened.
    const { linking, recovery, slot: begun } = phone.app;
    if (how === "a link") {
      expect(await scan(other, await linking.newDevice.beginDeviceLink(), true)).toBeUndefined();
      expect(await linking.newDevice.pollDeviceLink()).toBe(false);
    } else await recovery.restoreFromPhrase(other.app.onboarding.recoveryPhrase.join(" "));
    await phone.clock.skip(seconds(5));
    const { accounts, contacts, devices, relayAccountId, slot } = phone.app;
    expect([slot, relayAccountId]).toEqual(["", other.app.relayAccountId]);
    // One account and two devices: the computer has come back as the device it was, and not as a
    // third.
    expect([accounts.accountsOnPhone, devices.ownDevices].map(({ length }) => length)).toEqual([1, 2]);
    expect(contacts.hasContact(friend.app.relayAccountId ?? "")).toBe(true);
    expect(phone.app.onboarding.recoveryPhrase).toEqual(other.app.onboarding.recoveryPhrase);
    // A computer that was linked without the words counts as a full holder once they are known.
    expect(await phone.app.secureStore.linkedDevice.read()).toBe(false);
    expect([...(await stored(phone.platform)).keys()].filter((where) => where.includes(begun))).toEqual([]);
    // The code was scanned for a move.
    if (how === "a link") await other.app.until(() => other.app.linking.move.missing.length === 0);
  },
);

test("an account is deleted at the relay before it is here, and only with its PIN", async () => {
  const [phone] = await phones(1, { registered: true });
  const { accountPin, accounts, onboarding } = phone.app;
  const words = onboarding.recoveryPhrase.join(" ");
  expect(await accountPin.setVelmuraPin("314159")).toBeUndefined();
  // Makes this device forget that a PIN is set, so that the request goes out without one. The
  // relay's refusal must then set the flag again, which is checked below.
  accountPin.accountPinSet = false;
  expect(await accounts.deleteAccountEverywhere()).toBe("Enter your Velmura PIN.");
  expect(accountPin.accountPinSet).toBe(true);
  expect(await accounts.deleteAccountEverywhere({ pin: "271828" })).toContain("not right");
  // A wrong PIN is refused at the relay, before anything is deleted here.
  expect(onboarding.onboarded).toBe(true);

  expect(await accounts.deleteAccountEverywhere({ pin: "314159" })).toBeUndefined();
  expect(phone.app.onboarding.onboarded).toBe(false);
  // The session token went with the account, so this ends before the relay is asked.
  expect(await phone.app.accounts.deleteAccountEverywhere()).toContain("no account session");
  expect(await phone.app.recovery.restoreFromPhrase(words)).toBe(unknownIdentity);
});

test("an account that is deleted everywhere takes its backups along, however slow the line", async () => {
  const [phone] = await phones(1, { registered: true });
  const { test: relay } = phone.relay;
  const release = relay.holdRequests("/cloud/eu/v1/wipe");
  // The relay deletes the account but its answer never arrives. The deletion has to find out by
  // asking for the account and learning that it is gone.
  relay.withholdReply("/api/account");
  const deleting = phone.app.accounts.deleteAccountEverywhere();
  await phone.clock.skip(seconds(25));
  release();
  await phone.clock.settle();
  expect([await deleting, phone.app.onboarding.freshStartNotice]).toEqual([undefined, false]);
  // The wipe goes to the other region as well, not just to the one that was held up.
  expect([...relay.asked]).toContain("/cloud/in/v1/wipe");
});

test("backups of an account that is deleted everywhere go with the next start when the program ended before", async () => {
  const [phone] = await phones(1, { registered: true });
  const { accounts, backups } = phone.app;
  await backups.places.addBackupPlace("cloud", { region: "eu" });
  expect(await backups.run.backupNow()).toBe(true);
  const { cloud, test: relay } = phone.relay;
  // One failed answer, and then a held request, keep the deletion from clearing the cloud before
  // the program is killed.
  relay.answer("/cloud/eu/v1/wipe", 500, {}, { times: 1 });
  const release = relay.holdRequests("/cloud/eu/v1/wipe");
  accounts.deleteAccountEverywhere();
  await phone.clock.settle();
  await phone.kill();
  release();
  await phone.start();
  await phone.clock.skip(minutes(1));
  expect(cloud.store.all("SELECT name FROM backups")).toEqual([]);
  expect([phone.app.identity, phone.app.onboarding.freshStartNotice]).toEqual([undefined, false]);
});

test("whoever opens another account while photos wait behind the lock reads that they haven't left", async () => {
  const { a, atA } = await friends();
  const { slot } = a.app;
  await a.app.accounts.addAccountFromSignedIn();
  await a.register();
  const other = a.app.slot;
  await a.app.accounts.switchFromSignedIn(slot);
  await a.clock.settle();
  await armLock(a);
  // The account was closed and opened again in between, so the chat is looked up anew by its id.
  const chat = a.app.conversations.byId(atA.contact.id) ?? atA;
  void a.app.media.albums.sendMediaBatch(chat, [png(9, 9), png(9, 8)].map(batchPicture), "");
  await a.app.appLock.lockNow();
  // Unlike leaving from within an account, this switch doesn't wait for photos to be handed over.
  // They are still pending when it looks, which is what brings up the message.
  await a.app.accounts.switchToAccount(other);
  expect(a.app.slot).toBe(other);
  expect(a.app.snacks.shown?.message).toBe("Not everything that you sent has left. Send it again.");
});

test("calls end first, as long as the other side can be told", async () => {
  const [phone] = await phones(1, { registered: true });
  const told: boolean[] = [];
  for (const leave of ["teardownSession", "addAccountFromSignedIn", "deleteIdentity"] as const) {
    // The round before may have ended at the chooser, so each begins with the first account open
    // and signed in.
    await phone.program.accountSlots.setActive("", true);
    await phone.program.restart();
    await phone.clock.settle();
    const { accounts, connection, notices } = phone.app;
    const ends: boolean[] = [];
    // Notes whether the channel was still joined at the moment of hanging up. After a disconnect
    // this would be false, and the other side couldn't be told.
    Object.assign(notices, { hangUp: () => ends.push(connection.channelJoined) });
    await accounts[leave]();
    // Only the first hang-up counts, and a way out that never hangs up is noted as false.
    told.push(ends[0] ?? false);
  }
  expect(told).toEqual([true, true, true]);
});

test("a new account begins on the relay that the directory names, and stays there", async () => {
  const [phone] = await phones(1);
  const { accounts, connection, relay } = phone.app;
  // Each question to the directory would use up one name. The first call places the account on
  // cell7; the second finds a relay other than the built-in one and returns without asking, so
  // cell8 is never used.
  const cells = ["cell7", "cell8"];
  const acdBootstrap = async () => {
    const cellId = cells.shift();
    return { cellId, endpoint: `relay.${cellId}.velmura.invalid`, why: "ok" };
  };
  Object.assign(relay, { acdBootstrap });
  await accounts.acdPlace();
  await accounts.acdPlace();
  expect(connection.relayUrl).toBe("https://relay.cell7.velmura.invalid");
  await phone.restart();
  // The address has to come from what was saved, as the restart drops what was only in memory.
  expect(phone.app.connection.relayUrl).toBe("https://relay.cell7.velmura.invalid");
});
