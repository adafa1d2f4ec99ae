import { b64u, toHex } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import type { Relay } from "../relay.ts";
import { digestOf } from "../server/digest.ts";
import type { Calls, Fields } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";

const mostAtOnce = 64;

/**
 * Shows a device that sleeps what its friends' devices have put beside the messages that wait for it, for notices. The messages
 * themselves stay here, and none counts as delivered.
 */
export class Previews {
  constructor(private readonly relay: Relay) {}

  readonly calls: Calls = {
    "POST /api/peek/mint": (call) => {
      const { devices, store, tokens } = this.relay;
      const { account, device } = tokens.caller(call);
      if (device !== call.body.text("dev") || !devices.find(account, device))
        throw new Refusal(403, "device_auth_required");
      const token = b64u(randomBytes(32));
      store.run(
        "INSERT OR REPLACE INTO peek_tokens (account, device, digest) VALUES (?, ?, ?)",
        account,
        device,
        digestOf(token),
      );
      return { token };
    },

    "POST /api/peek": (call) => {
      const { envelopes, lost, store } = this.relay;
      const owner = store.get<{ account: string; device: string }>(
        `SELECT account, device FROM peek_tokens AS peek WHERE digest = ?
         AND EXISTS (SELECT 1 FROM tokens WHERE account = peek.account AND device = peek.device AND NOT signed_out)`,
        digestOf(call.body.text("token")),
      );
      if (!owner) throw new Refusal(401, "unauthorized");
      // Whoever has a lost device isn't to read what its owner's friends write.
      lost.refuse(owner.account, owner.device);
      const waiting = (after: number, most: number) =>
        envelopes.waiting(owner.account, owner.device, after, most, { wakes: true });
      const page = waiting(Number(call.body.maybeText("after")) || 0, mostAtOnce);
      const last = page.at(-1);
      return {
        messages: page.map(({ id, ciphertext }) => ({ id: String(id), ...beside(ciphertext) })),
        more: last !== undefined && waiting(last.id, 1).length > 0,
      };
    },
  };
}

/** The preview is bound to its message by the digest of that. Not every message has one. */
function beside(ciphertext: string): Fields {
  const end = ciphertext.indexOf("~");
  return end < 0 ? {} : { pv: ciphertext.slice(end + 1), seal: toHex(digestOf(ciphertext.slice(0, end))) };
}
