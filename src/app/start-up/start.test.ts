/*
 * Takes simulated phones through restarts in which the key store or the disk fails, hangs or
 * answers late. The tests check that the lock, the account and the boundary between two accounts
 * survive this. Time moves only by the test's clock, so a restart that has to run into a time
 * limit is begun without `await`, then the clock is skipped, and only then is it awaited.
 */
import { expect, test } from "vitest";
import { seconds } from "#test/clock.ts";
import { phones } from "#test/phone.ts";

const badDisk = () => Promise.reject(new Error("bad disk"));

test("the lock holds at every start, also at one that fails or hangs", async () => {
  const [phone] = await phones(1, { registered: true });
  const { clock, platform, program } = phone;
  const { files, secrets } = platform;
  const { appLock, bioRecovery } = program.app.secureStore;
  // With `bioRecovery` on, an empty history is all that `#noticeReinstall` still asks for once the
  // mark is missing.
  await Promise.all([appLock.save(true), bioRecovery.save(true)]);
  const expectLocked = async () => {
    await clock.settle();
    const { app } = program;
    expect([app.start.bootstrapped, app.appLock.locked]).toEqual([true, true]);
    // Undefined for both means that neither the relay nor the history was opened behind the lock.
    expect([app.relayChannel, await app.messageStore.walHealth()]).toEqual([undefined, undefined]);
  };
  await program.restart();
  await expectLocked();
  // `#stayClosed` publishes this without any chats, or the launch picture would stay until its
  // cap.
  expect(program.app.storeBoot.dataReady).toBe(true);

  const { read, readAll } = secrets;
  // Only the lock's own value fails here, and the rest is still read. The boot hint of the former
  // start has to tell that there is a lock.
  const reads = (key: string) => (key.endsWith(appLock.name) ? badDisk() : read.call(secrets, key));
  Object.assign(secrets, { readAll: badDisk, read: reads });
  await program.restart();
  await expectLocked();
  Object.assign(secrets, { readAll, read });
  // What was staged is no fault.
  phone.log.length = 0;

  const { makeFolder } = files;
  let wake = () => {};
  const asleep = new Promise<void>((resolve) => {
    wake = resolve;
  });
  files.makeFolder = () => asleep;
  const restarting = program.restart();
  // Nine seconds are more than the eight of `longestStart`, so the watchdog shows the first screen
  // while the folder is still being made.
  await clock.skip(seconds(9));
  await expectLocked();
  files.makeFolder = makeFolder;
  wake();
  await restarting;
  // The late rest of the start now applies the stored values, which mustn't open the lock either.
  await expectLocked();

  // Somebody deletes the mark of an installation: no lock goes with it, unless the chats are gone as well.
  const marker = `${files.support}/velmura.installed`;
  await files.remove(marker);
  await program.restart();
  await expectLocked();
  await program.app.messageStore.close();
  await files.remove(`${files.support}/velmura_messages.db`);
  // The start before this found the history in place and wrote the mark again, so it has to be
  // removed once more.
  await files.remove(marker);
  await program.restart();
  await clock.settle();
  const { appLock: lock, messageStore, start } = program.app;
  // `#show` sets no lock during a recovery, but `isClosed` still holds, so no new history is
  // created and its size stays 0.
  expect([start.reinstallRecovery, lock.locked, await messageStore.databaseBytes()]).toEqual([
    true,
    false,
    0,
  ]);
});

test("whoever has an account wants to be reached, as soon as the lock is open", async () => {
  const [phone] = await phones(1, { registered: true });
  const { appLock, connected } = phone.app.secureStore;
  // `connected` is stored as false, and yet the channel must be joined after the unlock.
  await Promise.all([appLock.save(true), connected.save(false)]);
  await phone.restart();
  const { app } = phone;
  expect([app.appLock.locked, app.relayChannel]).toEqual([true, undefined]);
  expect(app.power.powerInfoAt).toBeDefined();
  await app.appLock.unlock();
  await phone.clock.settle();
  expect(app.connection.channelJoined).toBe(true);
});

test("an account whose keys can't be read now isn't taken for a new one", async () => {
  const [phone] = await phones(1, { registered: true });
  const { clock, platform, program } = phone;
  const { secrets } = platform;
  const { readAll } = secrets;
  // Five seconds are longer than the four that `#readyKeys` waits, so the answer comes too late,
  // though it does come.
  secrets.readAll = () => clock.sleep(seconds(5)).then(() => readAll.call(secrets));
  const restarting = program.restart();
  await clock.skip(seconds(4));
  await restarting;
  expect(program.app.start.keysOutOfReach).toBe(true);
  // A new account made now could take the place of the one whose keys are merely late.
  await expect(program.app.onboarding.quickStart()).rejects.toThrow("can't store anything");

  secrets.readAll = readAll;
  await program.restart();
  await clock.settle();
  const { connection, onboarding, start } = program.app;
  expect([start.keysOutOfReach, onboarding.onboarded, connection.channelJoined]).toEqual([false, true, true]);
});

test("nothing of an account that is left while it loads reaches the next", async () => {
  const [phone] = await phones(1, { registered: true });
  const { clock, platform, program } = phone;
  // Remembers what the first account has stored, to compare it at the end.
  const own = new Map((await platform.secrets.readAll()).filter(([key]) => !key.includes("g:")));
  // Not awaited, so that the change of account comes while this start is still under way.
  const loading = program.restart();
  await program.accountSlots.setActive("b", true);
  await program.restart();
  await loading;
  // Gives late work of the account that was left time to do its harm, if it can.
  await clock.skip(seconds(30));

  const { conversations, identity, relayAccountId, storeBoot } = program.app;
  expect([identity, relayAccountId, conversations.all]).toEqual([undefined, undefined, []]);
  expect(await storeBoot.dbKeyFor()).toBeUndefined();
  // What all accounts share has "g:" in its key.
  const kept = (await platform.secrets.readAll()).filter(([key]) => !/acct:b:|g:/.test(key));
  // The new account's own entries are filtered out above. What remains must equal the first
  // account's, with nothing lost or overwritten.
  expect(new Map(kept)).toEqual(own);
});
