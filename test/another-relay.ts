import { onTestFinished } from "vitest";
import { copyRelay } from "#relay/copies/copy.ts";
import { putBackRelay } from "#relay/copies/put-back.ts";
import { seconds } from "./clock.ts";
import { emptyFolder } from "./folder.ts";
import { Phone } from "./phone.ts";
import { startRelay } from "./relay.ts";
import { Wire } from "./wire.ts";

/** The way to a relay at another address: one that begins anew, or one that has all that the phone's relay has now. */
export async function wireToAnotherRelay(
  { clock, relay: first }: Phone,
  { withFolder = false } = {},
): Promise<Wire> {
  const folder = await emptyFolder();
  if (withFolder) {
    const copies = await emptyFolder();
    await copyRelay(first.board.folder, copies);
    await putBackRelay(folder, copies);
  }
  const relay = await startRelay({ clock, folder });
  return new Wire(relay.url, () => clock.stir());
}

/** Starts a phone's computer with `--relay` and the address of this relay. It has to be off. */
export async function startedWith(
  wire: Wire,
  { folder, relay, clock }: Phone,
  relayNamedAt: number,
): Promise<Phone> {
  const phone = new Phone(folder, relay, clock, { build: { isRelayHere: false, relayNamedAt } }, wire);
  onTestFinished(() => phone.stop());
  await phone.start();
  await clock.skip(seconds(10));
  return phone;
}
