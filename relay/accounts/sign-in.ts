import { minute } from "#core/durations.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { signedBy } from "#crypto/primitives/signed-by.ts";
import { deviceIdOf } from "../devices/device-records.ts";
import type { Relay } from "../relay.ts";
import type { Call, Calls, Fields } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { ShortLived } from "../server/short-lived.ts";
import { iso } from "../server/times.ts";

interface Challenge {
  account: string;
  /** Only when a device signs in with its own key. */
  device?: string;
  nonce: string;
}

/** Lets accounts in that sign a challenge. Each challenge can be answered once. */
export class SignIn {
  #challenges: ShortLived<Challenge>;

  constructor(private readonly relay: Relay) {
    this.#challenges = new ShortLived(relay.clock, 5 * minute);
  }

  readonly calls: Calls = {
    "POST /api/login/challenge": ({ body }) => {
      const { keys, rotations } = this.relay;
      const identityKey = body.key("identity_key", 32);
      rotations.refuseLeft(identityKey);
      const account = keys.accountOf(identityKey);
      if (!account) {
        const opensAt = rotations.awaits(identityKey);
        throw new Refusal(404, "not_registered", opensAt ? { opens_at: iso(opensAt) } : {});
      }
      return { account_id: account, ...this.#challenge({ account }) };
    },

    "POST /api/login/verify": (call) => {
      const { keys, pins } = this.relay;
      const { account, nonce, challenge } = this.#answered(call);
      const signature = call.body.key("signature", 64);
      if (!signedBy(keys.of(account).signingKey, signature, `velmura.login.v2|${challenge}|${nonce}`)) {
        throw new Refusal(401, "bad_signature");
      }
      if (call.body.maybeText("reset") === "status") return pins.status(account);
      const pub = call.body.key("device_pub", 32);
      const device = deviceIdOf(pub);
      refuseUnsigned(pub, call.body.key("device_sig", 64), { account, device, nonce });
      const shares = pins.signIn(account, call.body);
      return { ...this.#letIn(account, device), ...shares };
    },

    "POST /api/login/device/challenge": ({ body }) => {
      const account = body.text("account_id").toLowerCase();
      return this.#challenge({ account, device: body.text("device_id") });
    },

    "POST /api/login/device/verify": (call) => {
      const { blocks, devices } = this.relay;
      const { account, device = "", nonce } = this.#answered(call);
      const listed = devices.find(account, device);
      // Only linked devices may sign in this way. One that has the words must use them, and the PIN.
      if (listed?.role !== "linked" || blocks.of(account, device)) throw new Refusal(401, "device_unlisted");
      refuseUnsigned(listed.pub, call.body.key("sig", 64), { account, device, nonce });
      return this.#letIn(account, device);
    },
  };

  /** Gives a device the account's token and its own. If it isn't on the account yet, it gets its own when it registers. */
  #letIn(account: string, device: string): Fields {
    const { devices, tokens } = this.relay;
    return {
      account_id: account,
      token: tokens.issue("account", account, device),
      ...(devices.find(account, device) && { device_token: tokens.issue("device", account, device) }),
    };
  }

  #challenge(challenge: Omit<Challenge, "nonce">): { challenge: string; nonce: string } {
    const id = toBase64(randomBytes(18));
    const nonce = toBase64(randomBytes(32));
    this.#challenges.set(id, { ...challenge, nonce });
    return { challenge: id, nonce };
  }

  #answered({ body }: Call): Challenge & { challenge: string } {
    const challenge = body.text("challenge");
    const found = this.#challenges.take(challenge);
    if (!found) throw new Refusal(401, "bad_challenge");
    return { ...found, challenge };
  }
}

/** Refuses whoever hasn't the key of the device for which they sign in. */
function refuseUnsigned(
  pub: string,
  signature: string,
  { account, device, nonce }: Required<Challenge>,
): void {
  const statement = `velmura.login-device.v1|${account}|${device}|${nonce}`;
  if (!signedBy(pub, signature, statement)) throw new Refusal(401, "bad_signature");
}
