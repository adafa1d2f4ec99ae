import { expect, onTestFinished } from "vitest";
import { seconds } from "./clock.ts";
import { emptyFolder } from "./folder.ts";
import { Phone } from "./phone.ts";
import { startRelay } from "./relay.ts";
import { Wire } from "./wire.ts";

/** The way to a relay that knows nobody yet. */
export async function wireToAnotherRelay({ clock }: Phone): Promise<Wire> {
  const relay = await startRelay({ clock, folder: await emptyFolder() });
  return new Wire(relay.url, () => clock.stir());
}

/** The same computer, started with `--relay` and the address of this relay. */
export async function startedWith(
  wire: Wire,
  { folder, relay, clock }: Phone,
  relayNamedAt: number,
): Promise<Phone> {
  const phone = new Phone(folder, relay, clock, { build: { isRelayHere: false, relayNamedAt } }, wire);
  onTestFinished(() => phone.stop());
  await phone.start();
  await clock.skip(seconds(10));
  expect(phone.app.connection.channelJoined).toBe(true);
  return phone;
}
