import { cp, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { copyRelay } from "#relay/copies/copy.ts";
import { putBackRelay } from "#relay/copies/put-back.ts";
import { minutes } from "./clock.ts";
import { emptyFolder } from "./folder.ts";
import type { Phone } from "./phone.ts";
import { startRelay } from "./relay.ts";

/** Copies the phones' relay while it runs. What it gives puts the copy back, as whoever runs the relay may have to. */
export async function copyOfRelay({ clock, relay: first }: Phone): Promise<() => Promise<void>> {
  let relay = first;
  const port = Number(new URL(relay.url).port);
  const folder = relay.board.folder;
  const copies = await emptyFolder();
  await copyRelay(folder, copies);
  return async () => {
    await relay.stop();
    await putBackRelay(folder, copies);
    // By the phones' clock, which may be months ahead.
    const note = { copy: "2026-12-24_033000", at: clock.now() };
    await writeFile(join(folder, "put-back.json"), JSON.stringify(note));
    relay = await startRelay({ port, folder, clock });
    await clock.skip(minutes(1));
  };
}

/** Copies a phone's own folder. What it gives puts the copy back, and leaves the phone off. */
export async function copyOfFolder(phone: Phone): Promise<() => Promise<void>> {
  const copy = await emptyFolder();
  await phone.stop();
  await cp(phone.folder, copy, { recursive: true });
  await phone.start();
  return async () => {
    await phone.stop();
    await rm(phone.folder, { recursive: true });
    await cp(copy, phone.folder, { recursive: true });
  };
}
