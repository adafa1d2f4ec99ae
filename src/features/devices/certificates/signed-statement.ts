import { deviceCertMsg } from "#crypto/devices/device-cert.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { pqAuth } from "#crypto/identity/pq-auth.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { mlDsa65 } from "#crypto/primitives/post-quantum.ts";

export interface SignedStatement {
  msg: string;
  sig_ed: string;
  /** Missing where the post-quantum algorithms don't work. */
  sig_pq?: string;
}

/** The account's word for a certificate or a list of its devices. */
export async function signStatement(
  identity: VelmuraIdentity,
  msg: string,
  context: string,
): Promise<SignedStatement> {
  const bytes = deviceCertMsg.bytes(msg);
  const pair = await pqAuth.keyPair(identity);
  return {
    msg,
    sig_ed: toBase64(identity.sign(bytes)),
    ...(pair && { sig_pq: toBase64(mlDsa65.sign(pair.sk, bytes, context)) }),
  };
}
