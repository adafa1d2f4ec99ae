import { parseLinkQr } from "#features/devices/link/link-request.ts";
import { seconds } from "./clock.ts";
import type { Phone } from "./phone.ts";

/** A further device of the account, which never gets the words: the holder has scanned its code. */
export async function linkedTo(holder: Phone, { forMove = false } = {}): Promise<Phone> {
  const device = await holder.beside();
  const refusal = await scan(holder, await device.app.linking.newDevice.beginDeviceLink(), forMove);
  if (refusal !== undefined) throw new Error(refusal);
  if (!(await device.app.linking.newDevice.pollDeviceLink())) throw new Error("nothing came");
  // The devices tell each other of the account's people and groups.
  await device.clock.skip(seconds(5));
  return device;
}

/** What the user does on the device with the words. Gives why it didn't work. */
export async function scan({ app }: Phone, code: string, forMove = false): Promise<string | undefined> {
  const request = parseLinkQr(code);
  return request
    ? app.linking.holder.provisionScannedDevice(request, { wordsMayGo: false, forMove })
    : "no code of a device";
}
