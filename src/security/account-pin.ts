import { Family } from "../app/family.ts";
import { readBase64, toBase64 } from "../crypto/encoding.ts";
import type { VelmuraIdentity } from "../crypto/identity.ts";
import { loginMessageV2, type PinAnswer, type RelayLogin } from "../net/api/account-calls.ts";
import { RelayException } from "../net/api/relay-errors.ts";

/** The PIN that the relay asks for, its changes and its waits. */
export class AccountPin extends Family {
  /** The relay knows a PIN of this account. */
  accountPinSet = false;

  /** Proves to the relay that this device has the account's keys. The PIN is the one that was last accepted. */
  async loginExisting(identity: VelmuraIdentity, answer: PinAnswer = {}): Promise<RelayLogin> {
    const { relay, secureStore } = this.app;
    const { challenge, nonce } = await relay.loginChallenge(toBase64(identity.identityPub));
    const length = readBase64(nonce)?.length ?? 0;
    if (length !== 32) {
      this.app.log("security", "login_nonce_bad", { n: length });
      throw new RelayException("login challenge nonce must be 32 bytes");
    }
    const signature = toBase64(identity.sign(loginMessageV2(challenge, nonce)));
    const kept = answer.reset === "start" ? undefined : await secureStore.pinVerifier.read();
    const { recovery, newPin, reset } = answer;
    const pin = answer.pin ?? newPin ?? kept;
    const login = await relay.loginVerify(
      challenge,
      signature,
      recovery ? { recovery, newPin: pin } : { pin, reset },
    );
    if (pin && login.share) {
      await Promise.all([secureStore.pinVerifier.save(pin), secureStore.pinShare.save(login.share)]);
      this.accountPinSet = true;
    }
    return { accountId: login.accountId, token: login.token };
  }
}
