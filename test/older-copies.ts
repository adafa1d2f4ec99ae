import { cp, rm } from "node:fs/promises";
import { minutes } from "./clock.ts";
import { emptyFolder } from "./folder.ts";
import type { Phone } from "./phone.ts";
import { startRelay } from "./relay.ts";

/** Copies the files of the phones' relay. What it gives puts them back, as whoever runs the relay may have to. */
export async function copyOfRelay({ clock, relay: first }: Phone): Promise<() => Promise<void>> {
  let relay = first;
  const port = Number(new URL(relay.url).port);
  const [folder, copy] = [relay.board.folder, await emptyFolder()];
  const restart = async (meanwhile: () => Promise<void>) => {
    await relay.stop();
    await meanwhile();
    relay = await startRelay({ port, folder, clock });
    await clock.skip(minutes(1));
  };
  await restart(() => cp(folder, copy, { recursive: true }));
  return () =>
    restart(async () => {
      await rm(folder, { recursive: true });
      await cp(copy, folder, { recursive: true });
    });
}

/** The same for a phone's own folder. It is off when that has been put back. */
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
