import type { AppState } from "#core/hall.ts";
import { signedLabel } from "#crypto/devices/signed-label.ts";
import { ed25519Sign } from "#crypto/primitives/ed25519.ts";
import { toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import type { PresentedDevice } from "#net/api/device-calls.ts";
import { RelayCertRefused } from "#net/api/relay-errors.ts";
import { errorText } from "#platform/log-text.ts";
import { certToRegister, type DeviceCert } from "./certificates/own-cert.ts";

export type Registration = Awaited<ReturnType<typeof present>>;

/**
 * Presents this device to the relay, and gives its answer; nothing when there is nothing to present yet. One that was removed is
 * taken only when it comes `again`.
 */
export async function registerDevice(
  app: AppState,
  { again }: { again: boolean },
): Promise<Registration | undefined> {
  const record = await recordOf(app);
  if (typeof record !== "string") return present(app, again ? { ...record, again } : record);
  app.log("device", "register_skip", { why: record });
  return undefined;
}

/** What the relay is shown of this device but for its certificate; or why there is nothing to show. */
async function recordOf(app: AppState): Promise<PresentedDevice | string> {
  const { connection, devices, identity, program, secureStore } = app;
  if (!identity) return "no_identity";
  const deviceId = await devices.ensureDeviceId();
  const signing = await devices.signing();
  const pub = toBase64(signing.pub);
  // A linked device can't sign for the account, and has its record from the one that let it in.
  const given = identity.isHolder ? undefined : await devices.linkedRecord();
  if (!identity.isHolder && !given) return "no_linked_record";
  const linked = await secureStore.linkedDevice.read();
  const { name } = program.platform.device;
  const label = given?.label ?? (linked ? `${name} (linked)` : name);
  if (!(await secureStore.token.read())) return "no_token";

  const spk = toBase64(identity.deviceSignedPreKeyPub());
  const { signature, spk_sig } =
    given ?? signedLabel(identity, { did: deviceId, dsk: pub, dspk: spk }, label);
  const at = Math.floor(connection.toldByRelay / 1000);
  const proof = utf8(`velmura.device-auth.v1|${await accountOf(app)}|${deviceId}|${at}`);
  return {
    device_id: deviceId,
    device_pub: pub,
    signature,
    label,
    is_primary: !linked,
    spk,
    spk_sig,
    device_proof: toBase64(ed25519Sign(proof, signing.secret)),
    device_ts: at,
  };
}

async function accountOf({ relayAccountId = "", secureStore }: AppState): Promise<string> {
  return ((await secureStore.accountId.read()) ?? relayAccountId).toLowerCase();
}

/** Registers with a certificate, and as the relay wants it when it refuses that one. */
async function present(app: AppState, record: PresentedDevice) {
  const { identity, log, relay, secureStore } = app;
  const account = await accountOf(app);
  const cert = await certToRegister(app, account).catch((error): undefined => {
    log("device", "cert_skip", { e: errorText(error) });
  });
  const register = (shown: DeviceCert | undefined) => relay.registerDevice({ ...record, cert: shown });
  try {
    return await register(cert);
  } catch (error) {
    if (!(error instanceof RelayCertRefused)) throw error;
    const { code } = error;
    log("device", "cert_refused", { why: code });
    if (code === "cert_last_holder") {
      // Nobody else has the words, so this device keeps them.
      await Promise.all([secureStore.shedStage.remove(), secureStore.devCert.remove()]);
      log("device", "shed_refused", { why: "last_holder" });
      return register(await certToRegister(app, account));
    }
    if (identity?.isHolder) await secureStore.devCert.remove();
    if (code === "cert_required") throw error;
    return register(undefined);
  }
}
