/*
 * Computes the AWS Signature Version 4 headers for an S3 request: sign puts the request into its
 * canonical text, hashes it and signs the result with a key derived for the day, the region and
 * the service.
 */
import { toHex, utf8 } from "#crypto/primitives/encoding.ts";
import { hmacSha256, shaHex } from "#crypto/primitives/primitives.ts";

type Texts = Readonly<Record<string, string>>;

/** Signs requests to storage of the S3 kind (Signature Version 4). */
export class SigV4 {
  constructor(
    private readonly access: string,
    private readonly secret: string,
    private readonly region: string,
  ) {}

  /** Gives the headers to send, with the signature among them. The path and the query are those before encoding. */
  sign({
    method,
    path,
    query = {},
    headers,
    payloadHash,
    time,
  }: {
    method: string;
    path: string;
    query?: Texts;
    headers: Texts;
    payloadHash: string;
    time: number;
  }): Record<string, string> {
    const stamp = SigV4.amzDate(time);
    const day = stamp.slice(0, 8);
    // Names in lower case are what the scheme signs. The host header must be among those given, as
    // nothing here adds it.
    const signed = new Map(
      Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value.trim()] as const),
    );
    signed.set("x-amz-date", stamp).set("x-amz-content-sha256", payloadHash);
    // The same order serves the header lines and the list of names; if they differed, the server
    // would compute another signature.
    const inOrder = [...signed].sort(([a], [b]) => (a < b ? -1 : 1));
    const names = inOrder.map(([name]) => name).join(";");
    const request = [
      method,
      SigV4.encode(path, true),
      SigV4.canonicalQuery(query),
      inOrder.map(([name, value]) => `${name}:${value}\n`).join(""),
      names,
      payloadHash,
    ].join("\n");
    const scope = `${day}/${this.region}/s3/aws4_request`;
    const text = ["AWS4-HMAC-SHA256", stamp, scope, shaHex(request)].join("\n");
    const signature = toHex(hmacSha256(this.#keyOf(day), utf8(text)));
    // Added after the names were listed, so the signature doesn't cover itself.
    signed.set(
      "authorization",
      `AWS4-HMAC-SHA256 Credential=${this.access}/${scope}, SignedHeaders=${names}, Signature=${signature}`,
    );
    return Object.fromEntries(signed);
  }

  #keyOf(day: string): Uint8Array {
    // Each HMAC result is the key for the next text, so a derived key fits one day and region
    // only.
    return [day, this.region, "s3", "aws4_request"].reduce<Uint8Array>(
      (key, text) => hmacSha256(key, utf8(text)),
      utf8(`AWS4${this.secret}`),
    );
  }

  /** "20260105T093000Z" */
  static amzDate(time: number): string {
    return new Date(time).toISOString().replace(/[-:]|\.\d+/g, "");
  }

  static canonicalQuery(query: Texts): string {
    return Object.entries(query)
      .sort(([a], [b]) => (a < b ? -1 : 1))
      .map(([name, value]) => `${SigV4.encode(name)}=${SigV4.encode(value)}`)
      .join("&");
  }

  static encode(text: string, keepsSlashes = false): string {
    const kept = keepsSlashes ? /[A-Za-z0-9\-_.~/]/ : /[A-Za-z0-9\-_.~]/;
    // Works on UTF-8 bytes: "ü" becomes "%C3%BC" and a space "%20", never "+".
    return Array.from(utf8(text), (byte) => {
      const letter = String.fromCharCode(byte);
      return byte < 128 && kept.test(letter)
        ? letter
        : `%${byte.toString(16).toUpperCase().padStart(2, "0")}`;
    }).join("");
  }
}
