/*
 * Fills a home with two sound themes and checks that list() and read() stay within what a scan of
 * the sound folders finds, with the usual sound in place of an unknown id.
 */
import { mkdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { homeWith } from "#test/home-with.ts";
import { linux } from "../systems/linux.ts";
import { ComputerSounds } from "./computer-sounds.ts";

test("only a sound of the computer is ever opened, whatever a stored choice names", async () => {
  const { answer, desktop, home } = await homeWith(linux, ["gsettings"]);
  const sounds = new ComputerSounds(desktop.machine);
  expect(await sounds.list("ringtone")).toEqual({ hasUsual: false, all: [] });
  // Each file contains its own path, so the content that is read tells which file was opened.
  const put = async (path: string) => {
    await mkdir(join(home, "share/sounds", path, ".."), { recursive: true });
    await writeFile(join(home, "share/sounds", path), path);
  };
  for (const path of [
    "a/message-new-instant.oga",
    "b/message-new-instant.oga",
    "b/bell.wav",
    "b/index.theme",
  ])
    await put(path);
  await writeFile(join(home, "secret.wav"), "secret");
  // Both themes have the usual sound, and this answer makes "b" win. The inner quotes belong to
  // it: #usual compares the theme's name with them.
  await answer("gsettings", "'b'");

  const { all, hasUsual } = await sounds.list("notification");
  expect([hasUsual, all.map(({ title }) => title)]).toEqual([
    true,
    ["Bell", "Message new instant", "Message new instant"],
  ]);
  const heard = async (id: string) => String(await sounds.read(id, "notification"));
  expect(await heard("b/bell.wav")).toBe("b/bell.wav");
  await rm(join(home, "share/sounds/b/bell.wav"));
  // The second id was valid until its file was removed; read() scans anew each time.
  for (const id of ["", "b/bell.wav", "../../secret.wav", join(home, "secret.wav"), "b/index.theme"])
    expect(await heard(id), id).toBe("b/message-new-instant.oga");
  expect(await sounds.read("../../secret.wav", "ringtone")).toBeUndefined();
});
