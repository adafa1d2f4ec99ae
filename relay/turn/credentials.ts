import { createHash, createHmac } from "node:crypto";

export const realm = "velmura";

/**
 * Credentials that a TURN server can check with nothing but a shared secret, in the form that coturn knows: the user
 * name is "expiry:holder", and the password is its HMAC.
 */
export function credentialsFor(secret: string, holder: string, until: number) {
  const username = `${Math.floor(until / 1000)}:${holder}`;
  return { username, credential: passwordOf(secret, username) };
}

export function passwordOf(secret: string, username: string): string {
  return createHmac("sha1", secret).update(username).digest("base64");
}

export function readUsername(username: string): { until: number; holder: string } | undefined {
  const [, seconds, holder] = /^(\d{1,12}):(.+)$/.exec(username) ?? [];
  return holder ? { until: Number(seconds) * 1000, holder } : undefined;
}

/** What requests and their answers are signed with. The protocol prescribes MD5. */
export function signingKey(username: string, password: string): Buffer {
  return createHash("md5").update(`${username}:${realm}:${password}`).digest();
}
