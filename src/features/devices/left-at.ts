import type { AppState } from "#core/hall.ts";
import { deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { signedBy } from "#crypto/primitives/signed-by.ts";

/**
 * When a device has left, as the account's signed list says it, in seconds; 0 for any other. It is back with a certificate that is
 * dated later than that, whatever the clocks say.
 */
export function leftAt({ devices, identity }: AppState, device: string | undefined): number {
  const { msg, sig_ed } = devices.ownDeviceList ?? {};
  if (!device || !identity || !signedBy(toBase64(identity.signingPub), sig_ed, String(msg))) return 0;
  return deviceCertMsg.parseList(String(msg))?.revoked.get(device) ?? 0;
}
