/*
 * Follows notices from the moment they are shown to the tap that comes back, with simulated
 * systems in place of real ones. On Windows a tap arrives as a link with a secret, which takesLink
 * compares with the notices still shown. On macOS it arrives as a bare start of the program, and
 * noteStart picks the newest notice. Both end in the list of taps that noticesOn collects.
 */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { mac } from "#platform/node/systems/mac.ts";
import type { System } from "#platform/node/systems/system.ts";
import { windows } from "#platform/node/systems/windows.ts";
import type { NoticeResponse } from "#platform/platform.ts";
import { homeWith } from "#test/home-with.ts";
import { ToastNotices } from "./toast-notices.ts";

/**
 * Title and body hold what would break the XML of a toast: an ampersand, quotes, a tag and a
 * control character, which has to vanish.
 */
const call = {
  id: "ring:1",
  slot: "a",
  payload: "ring:1",
  title: 'Ann & "Bo"',
  body: "<b>\u0001",
  actions: [
    { id: "decline", title: "Decline" },
    { id: "answer", title: "Accept", opens: true },
  ],
};

async function noticesOn(system: System, programs: string[]) {
  const home = await homeWith(system, programs);
  const ring = async () => {};
  const notices = new ToastNotices(
    home.desktop,
    () => {},
    true,
    () => true,
    ring,
  );
  const taps: NoticeResponse[] = [];
  await notices.follow((tap) => taps.push(tap));
  return { ...home, notices, taps };
}

test("on Windows, only the links of a notice itself can answer a call, and each does so once", async () => {
  const { commands, notices, taps } = await noticesOn(windows, ["powershell"]);
  await notices.show(call);
  const { xml } = JSON.parse((await commands())[0]?.at(-1) ?? "");
  expect(xml).toContain("<text>Ann &amp; &quot;Bo&quot;</text><text>&lt;b></text>");
  const answer = /arguments="([^"]*\.answer)"/.exec(xml)?.[1] ?? "";
  // An empty secret and the word "undefined" match no notice. The links are still taken, as they
  // have the form of a notice's, and nothing is chosen.
  for (const forged of ["velmura://notice?.answer", "velmura://notice?undefined.answer"])
    expect(notices.takesLink(forged), "kept from the window").toBe(true);
  expect(notices.takesLink("velmura://add?a=1")).toBe(false);
  expect(taps).toEqual([]);
  // The slash imitates programs that add one. The second round finds no notice, because the first
  // has removed it before the withdrawal even begins.
  for (let n = 0; n < 2; n++) notices.takesLink(answer.replace("notice?", "notice/?"));
  expect(taps).toMatchObject([{ payload: "ring:1", action: "answer", launched: true }]);
  // The notice is still being withdrawn.
  await notices.stop();
});

test("on macOS, a start from the menu leads to what the newest notice is about", async () => {
  const { home, notices, taps } = await noticesOn(mac, []);
  // A notice is remembered only after the system has shown it, so this failure leaves nothing for
  // the start below to choose.
  await expect(notices.show(call), "the application isn't there yet").rejects.toThrow("droplet");
  notices.noteStart();
  expect(taps).toEqual([]);
  const programs = join(home, "Applications/Velmura.app/Contents/MacOS");
  await mkdir(programs, { recursive: true });
  const droplet = `#!/bin/sh\nprintf %s "$VELMURA_TITLE: $VELMURA_BODY" > "${home}/shown"\n`;
  await writeFile(join(programs, "droplet"), droplet, { mode: 0o700 });
  await notices.show({ ...call, title: "$(id)\0", body: "`id`\0" });
  expect(await readFile(join(home, "shown"), "utf8")).toBe("$(id): `id`");
  await notices.show({ ...call, id: "msg:1", payload: "msg:1" });
  // The first one again, with more in it.
  await notices.show(call);
  // Shown again, ring:1 has moved behind msg:1. Had it kept its old place in the map, this start
  // would lead to msg:1.
  notices.noteStart();
  expect(taps).toMatchObject([{ payload: "ring:1", launched: true }]);
});
