import { Family } from "#core/family.ts";
import { asObject, asText } from "#core/json.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import type { Letter } from "#features/messaging/receiving/letter.ts";
import type { SendOnce } from "#features/messaging/sending/fan-out.ts";
import type { Json } from "#records/message.ts";
import { signalKinds } from "./signal-kinds.ts";

/** What one device of the user tells another one, and nobody else. */
export interface DeviceSignal {
  /** The device that sent it, which the account still has. */
  readonly device: string;
  readonly op: string;
  /** The transfer or sync that it belongs to. */
  readonly sid: string | undefined;
  /** When the relay took it. */
  readonly relayAt?: number | undefined;
  readonly body: Json;
}

export interface SignalOptions extends Pick<SendOnce, "isWanted" | "late" | "wake"> {
  readonly sid?: string | undefined;
}

const longestSid = 64;

/** The small notes by which the user's own devices arrange what they give each other. They may get lost. */
export class DeviceSignals extends Family {
  newSid(): string {
    return b64u(randomBytes(12));
  }

  /** To one device of the account. Never fails. */
  async sendXf(device: string, body: Json, { sid, ...how }: SignalOptions): Promise<void> {
    const { outgoing, relayAccountId } = this.app;
    if (!relayAccountId) return;
    const sending = outgoing.sendOnce(relayAccountId, { xf: { ...body, sid } }, { ...how, onlyDev: device });
    await this.app.aside("xf_signal_fail", sending);
  }

  /** Returns at once: the next signal of that device waits behind this one. */
  handleTransfer({ body, device, relayAt }: Letter): void {
    const xf = asObject(body.xf);
    const op = asText(xf?.op);
    if (!xf || op === undefined || device === undefined) return;
    const sid = asText(xf.sid);
    if (sid !== undefined && sid.length > longestSid) return;
    const take = signalKinds.get(op);
    // A kind that fails at once is logged as well.
    const taking = Promise.resolve().then(() => take?.(this.app, { device, op, relayAt, sid, body: xf }));
    this.app.aside("xf_take_fail", taking);
  }
}
