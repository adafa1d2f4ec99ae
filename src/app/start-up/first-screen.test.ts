/*
 * Follows which screens a window would show through a series of restarts. Between them the test
 * changes what is stored or how quickly it can be read. Each step builds on the state that the
 * earlier ones left, so their order matters.
 */
import { expect, test } from "vitest";
import { fromUtf8 } from "#crypto/primitives/encoding.ts";
import { seconds } from "#test/clock.ts";
import { type Phone, phones } from "#test/phone.ts";
import { layersOf } from "../window/layer-rules.ts";
import { type FirstScreenName, firstScreenOf } from "./first-screen.ts";

/** All that a window would show, one after the other, while the account is opened anew. */
async function screensOfRestart({ clock, program }: Phone): Promise<string[]> {
  const seen: string[] = [];
  const look = () => {
    const { app } = program;
    // The lock lies over everything else, so it counts even if another screen is chosen beneath
    // it.
    const cover = layersOf(app).includes("lock") ? "lock" : firstScreenOf(app);
    if (seen.at(-1) !== cover) seen.push(cover);
  };
  // The program can get another app during the restart, so `look` is attached to the one that is
  // there at each change.
  const endProgram = program.listen(() => {
    look();
    program.app.listen(look);
  });
  // Not awaited yet: the start may wait for the test clock, which only the next line moves on.
  const restarted = program.restart();
  await clock.skip(seconds(30));
  await restarted;
  endProgram();
  return seen;
}

test("each start leads to the screen of the one who is here, and never past the lock", async () => {
  const [phone] = await phones(1);
  const { platform, program } = phone;
  const { files, secrets } = platform;
  const expectScreens = async (...screens: (FirstScreenName | "lock")[]) =>
    expect(await screensOfRestart(phone)).toEqual(screens);

  await expectScreens("splash", "terms");
  await phone.register();
  await expectScreens("home");

  // It takes too long to read what is there.
  const { makeFolder } = files;
  files.makeFolder = (path) => phone.clock.sleep(seconds(9)).then(() => makeFolder.call(files, path));
  await expectScreens("home", "keysOutOfReach", "home");
  await program.app.secureStore.appLock.save(true);
  // The lock was saved past the hint, which still says "not locked", so home comes first.
  await expectScreens("home", "keysOutOfReach", "lock");
  await files.remove(`${files.support}/boot.hint`);
  // Removing the file isn't enough, because BootHint keeps its values when it finds none.
  Object.assign(program.bootHint, { onboarded: false, locked: false });
  await expectScreens("splash", "keysOutOfReach", "lock");
  files.makeFolder = makeFolder;
  const { readAll } = secrets;
  // Nine seconds are more than the 4000 ms that Settings waits for the key store, so this start
  // ends without reaching the lock.
  secrets.readAll = () => phone.clock.sleep(seconds(9)).then(() => readAll.call(secrets));
  await expectScreens("splash", "keysOutOfReach");
  secrets.readAll = readAll;
  await expectScreens("splash", "lock");
  expect(fromUtf8(await files.read(`${files.support}/boot.hint`))).toBe("o=1;l=1");

  const { messageStore, secureStore, slot } = program.app;
  await secureStore.bioRecovery.save(true);
  await messageStore.close();
  await files.remove(`${files.support}/velmura_messages.db`);
  // The history and this file are gone, but the key store keeps its entries, which leads to
  // "welcomeBack".
  await files.remove(`${files.support}/velmura.installed`);
  await expectScreens("splash", "welcomeBack");
  await program.accountSlots.setActive(slot, false);
  await expectScreens("splash", "chooser");
});
