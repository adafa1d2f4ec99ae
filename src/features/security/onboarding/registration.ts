import type { AppState } from "#core/hall.ts";
import type { RegistrationBundle, VelmuraIdentity } from "#crypto/identity/identity.ts";
import { pqAuth } from "#crypto/identity/pq-auth.ts";
import { pqPrekey } from "#crypto/identity/pq-prekeys.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import type { RelayLogin } from "#net/api/account-calls.ts";
import { RelayAlreadyRegistered } from "#net/api/relay-errors.ts";
import { logError } from "#platform/log-error.ts";
import { shortId } from "#platform/log-text.ts";
import { whyNotDone } from "../sign-in/account-control-sentence.ts";

/** All that the relay hands out to those who write to the account. */
export async function publishedKeys(identity: VelmuraIdentity): Promise<RegistrationBundle> {
  const preKey = await pqPrekey.publishPayload(identity);
  const proof = await pqAuth.payload(identity, identity.signedPreKeyPub());
  return identity.buildRegistrationBundle(proof, preKey);
}

/** Gives a new identity its account at the relay. What came of it is in the status of the link. */
export async function registerWithRelay(app: AppState): Promise<void> {
  const { accounts, identity, connection, onboarding, secureStore } = app;
  const { log } = app;
  if (!identity) return;

  const [token, accountId] = await Promise.all([secureStore.token.read(), secureStore.accountId.read()]);
  if (token && accountId) {
    app.relayAccountId = accountId;
    return connection.setStatus("registered");
  }
  if (accounts.betaFullHold) return log("relay", "register_skip", { why: "beta_full" });

  connection.setStatus("registering");
  try {
    await accounts.acdPlace();
    const login = await register(app, identity);
    await secureStore.saveAccount(login.accountId, login.token);
    app.relayAccountId = login.accountId;
    accounts.clearBetaFull();
    connection.setStatus("registered");
    log("relay", "registered", { acct: shortId(login.accountId) });
  } catch (error) {
    if (onboarding.noteRefusal(error)) return;
    // Whoever has come back to the window meanwhile is connected already.
    if (!connection.channelJoined) connection.setStatus("error", whyNotDone(error));
    logError(log, "register_fail", error);
  }
  await connection.connectChannel();
}

/** Gives these keys an account, which this device has first. */
export async function makeAccount(app: AppState, identity: VelmuraIdentity): Promise<RelayLogin> {
  const { platform } = app.program.build;
  const { pub } = await app.devices.signing();
  return app.relay.register({ ...(await publishedKeys(identity)), platform, device_pub: toBase64(pub) });
}

/** An identity that the relay knows already comes in with its keys. */
export async function register(app: AppState, identity: VelmuraIdentity): Promise<RelayLogin> {
  try {
    return await makeAccount(app, identity);
  } catch (error) {
    if (!(error instanceof RelayAlreadyRegistered)) throw error;
    app.log("relay", "register_recover_login");
    return app.accountPin.loginExisting(identity);
  }
}
