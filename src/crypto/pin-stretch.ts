/** PBKDF2 with HMAC-SHA-256 to 32 bytes: makes each guess of a short PIN dear. */
export async function stretchPin(pin: Uint8Array, salt: Uint8Array, iterations: number): Promise<Uint8Array> {
  const key = await crypto.subtle.importKey("raw", pin as BufferSource, "PBKDF2", false, ["deriveBits"]);
  const how = { name: "PBKDF2", hash: "SHA-256", salt: salt as BufferSource, iterations };
  return new Uint8Array(await crypto.subtle.deriveBits(how, key, 256));
}
