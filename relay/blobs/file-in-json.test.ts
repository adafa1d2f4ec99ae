/*
 * Feeds JSON texts to `fileInJson` in pieces of many sizes, down to single bytes, and checks that
 * neither the bytes taken out nor the refusals depend on where a text is divided.
 */
import { expect, test } from "vitest";
import { fileInJson } from "./file-in-json.ts";

async function cut(json: string, size: number) {
  async function* pieces() {
    const bytes = Buffer.from(json);
    for (let at = 0; at < bytes.length; at += size) yield bytes.subarray(at, at + size);
  }
  const rest: Uint8Array[] = [];
  const file: Uint8Array[] = [];
  for await (const bytes of fileInJson(pieces(), rest)) file.push(bytes);
  // `fileInJson` fills `rest` only at its very end, so this has to come after the loop.
  return { file: Buffer.concat(file).toString("hex"), rest: JSON.parse(Buffer.concat(rest).toString()) };
}

const sizes = [1, 2, 3, 5, 7, 64, 1000];

// The name in the second text holds an escaped `"ciphertext":`, which mustn't be taken for the
// beginning. Its `+\/\/\/` stands for `+///`, which is fbffff.
test.each([
  ['{"ciphertext":"AQIDBAU=","content_type":"a"}', "0102030405", { content_type: "a" }],
  ['{"name":"ü \\"ciphertext\\":","ciphertext" : "+\\/\\/\\/"}', "fbffff", { name: 'ü "ciphertext":' }],
])("a file comes out of %s, wherever that is divided", async (json, file, others) => {
  for (const size of sizes)
    expect(await cut(json, size)).toEqual({ file, rest: { ...others, ciphertext: "" } });
});

test.each([
  ['{"ciphertext":"AQ==AQIDBAUG"}', "bad_ciphertext"],
  ['{"ciphertext":"AQI\\nAQID"}', "bad_ciphertext"],
  ['{"ciphertext":"AQI"}', "bad_ciphertext"],
  ['{"ciphertext":7}', "bad_request"],
  [`{"ciphertext":"AQID","more":"${"x".repeat(10_000)}"}`, "too_large"],
])("%s is refused", async (json, code) => {
  for (const size of sizes) await expect(cut(json, size)).rejects.toMatchObject({ code });
});
