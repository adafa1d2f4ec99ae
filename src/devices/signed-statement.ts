import { deviceCertMsg } from "../crypto/device-cert.ts";
import { toBase64 } from "../crypto/encoding.ts";
import type { VelmuraIdentity } from "../crypto/identity.ts";
import { mlDsa65 } from "../crypto/post-quantum.ts";
import { pqAuth } from "../crypto/pq-auth.ts";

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
