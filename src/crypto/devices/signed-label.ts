/*
 * Has the account's identity sign a device twice: its id, `dsk` and label as one text, its id and
 * `dspk` as another.
 */
import type { VelmuraIdentity } from "../identity/identity.ts";
import { toBase64, utf8 } from "../primitives/encoding.ts";
import type { LinkOffer, SignedLabel } from "./device-link.ts";
import { deviceSpk } from "./device-spk.ts";

/** The account's signatures over a device's name and keys. */
export function signedLabel(
  holder: VelmuraIdentity,
  { did, dsk, dspk }: Pick<LinkOffer, "did" | "dsk" | "dspk">,
  label: string,
): SignedLabel {
  // A new label needs a new `signature`, while `spk_sig` doesn't cover it.
  return {
    label,
    signature: toBase64(holder.sign(utf8(`velmura.device.v1|${did}|${dsk}|${label}`))),
    spk_sig: toBase64(holder.sign(deviceSpk.message(did, dspk))),
  };
}
