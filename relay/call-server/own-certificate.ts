import { webcrypto } from "node:crypto";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { localCallServer } from "#build";
import { day } from "#core/durations.ts";

export interface OwnCertificate {
  readonly key: string;
  readonly cert: string;
}

/** Applications on this computer read it there, and trust it for this one name. */
const certificateFile = "call-server.crt";

/**
 * Clients enter a call server only through TLS. On this computer no authority vouches for anybody, so the relay vouches for
 * itself. Made at the first start, and kept.
 */
export async function ownCertificate(folder: string): Promise<OwnCertificate> {
  const keyPath = join(folder, "call-server.key");
  const certPath = join(folder, certificateFile);
  const read = (path: string) => readFile(path, "utf8").catch(() => "");
  const key = await read(keyPath);
  const cert = await read(certPath);
  if (key && cert) return { key, cert };
  const made = await makeCertificate(localCallServer.host);
  await writeFile(keyPath, made.key, { mode: 0o600 });
  await writeFile(certPath, made.cert);
  return made;
}

async function makeCertificate(host: string): Promise<OwnCertificate> {
  // The library for certificates needs this for its classes. Both are loaded only here, since only the first start makes a certificate.
  await import("reflect-metadata");
  const x509 = await import("@peculiar/x509");
  x509.cryptoProvider.set(webcrypto as Crypto);
  const algorithm = { name: "ECDSA", namedCurve: "P-256", hash: "SHA-256" };
  const keys = await webcrypto.subtle.generateKey(algorithm, true, ["sign", "verify"]);
  const certificate = await x509.X509CertificateGenerator.createSelfSigned({
    name: `CN=${host}`,
    notBefore: new Date(Date.now() - day),
    notAfter: new Date("2100-01-01"),
    signingAlgorithm: algorithm,
    keys,
    extensions: [
      new x509.BasicConstraintsExtension(true, undefined, true),
      new x509.SubjectAlternativeNameExtension([{ type: "dns", value: host }]),
    ],
  });
  const key = Buffer.from(await webcrypto.subtle.exportKey("pkcs8", keys.privateKey)).toString("base64");
  const lines = key.match(/.{1,64}/g)?.join("\n");
  return {
    key: `-----BEGIN PRIVATE KEY-----\n${lines}\n-----END PRIVATE KEY-----\n`,
    cert: `${certificate.toString("pem")}\n`,
  };
}
