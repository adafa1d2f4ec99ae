import { createHash, createHmac } from "node:crypto";
import type { IncomingMessage } from "node:http";
import { expect, test } from "vitest";
import { keepsItsPromises } from "#test/destination-promises.ts";
import { phones } from "#test/phone.ts";
import { serve } from "#test/server.ts";
import { Wire } from "#test/wire.ts";
import { destinationFor } from "../place-kinds.ts";
import { SigV4 } from "./sig-v4.ts";

const [access, secret] = ["AKIAIOSFODNN7EXAMPLE", "wJalrXUtnFEMI/K7MDENG/bPxRfiCYEXAMPLEKEY"];
const backup = "velmura-backup-20260105093000-1a2b3c4d.velmura";
const sha = (data: string | Uint8Array) => createHash("sha256").update(data).digest("hex");

// As the service's own manual has them.
test.each([
  [
    { method: "GET", path: "/test.txt", headers: { range: "bytes=0-9" }, payloadHash: sha("") },
    "f0e8bdb87c964420e857bd35b5d6ed310bd44f0170aba48dd91039c6036bdb41",
  ],
  [
    { method: "GET", path: "/", query: { prefix: "J", "max-keys": "2" }, headers: {}, payloadHash: sha("") },
    "34b48302e7b5fa45bde8084f4b7868a86f0a534bc59db6670ed5711ef69dc6f7",
  ],
  [
    {
      ...{ method: "PUT", path: "/test$file.text", payloadHash: sha("Welcome to Amazon S3.") },
      headers: { Date: "Fri, 24 May 2013 00:00:00 GMT", "x-amz-storage-class": " REDUCED_REDUNDANCY " },
    },
    "98ad721746da40c64f1a55b78f14c238d841ea1380cd77a1b5971af0ece108bd",
  ],
])("signs %o", (request, signature) => {
  const host = "examplebucket.s3.amazonaws.com";
  const signer = new SigV4(access, secret, "us-east-1");
  const time = Date.UTC(2013, 4, 24);
  const { authorization } = signer.sign({ ...request, headers: { ...request.headers, host }, time });
  expect(authorization).toMatch(new RegExp(`Signature=${signature}$`));
});

/** A bucket that believes only what is signed, as it was really sent. It gives its list one by one. */
async function bucket() {
  const objects = new Map<string, Buffer>();
  const uploads = new Map<string, Map<number, Buffer>>();
  const asked: string[] = [];
  const { url } = await serve(async (request, response) => {
    const body = Buffer.concat(await request.toArray());
    const address = new URL(request.url ?? "", "http://bucket");
    const query = address.searchParams;
    const key = decodeURIComponent(address.pathname).replace("/backups/", "");
    asked.push(`${request.method} ${[...query.keys()].join(" ")}`.trim());
    const say = (status: number, text = "", headers = {}) => response.writeHead(status, headers).end(text);
    if (!isSigned(request, body)) return say(403, "<Code>SignatureDoesNotMatch</Code>");
    const upload = query.get("uploadId") ?? "";
    const parts = uploads.get(upload);
    if (request.method === "GET" && key !== "") {
      const [, from = 0, to] = /bytes=(\d+)-(\d+)/.exec(request.headers.range ?? "") ?? [];
      const found = objects.get(key);
      if (!found) return say(404, "<Code>NoSuchKey</Code>");
      return response
        .writeHead(to ? 206 : 200)
        .end(found.subarray(Number(from), to ? Number(to) + 1 : undefined));
    }
    if (request.method === "GET") {
      const names = [...objects.keys()].filter((name) => name.startsWith(query.get("prefix") ?? "")).sort();
      const after = Buffer.from(query.get("continuation-token") ?? "", "base64").toString();
      const [first, ...more] = names.filter((name) => name > after);
      const token = Buffer.from(first ?? "").toString("base64");
      const entry =
        first && `<Contents><Key>${first}</Key><Size>${objects.get(first)?.length}</Size></Contents>`;
      return say(
        200,
        `<List>${entry ?? ""}<IsTruncated>${more.length > 0}</IsTruncated><NextContinuationToken>${token}</NextContinuationToken></List>`,
      );
    }
    if (query.has("uploads")) {
      uploads.set("u/1+=", new Map());
      return say(200, "<Begun><UploadId>u/1+=</UploadId></Begun>");
    }
    if (request.method === "PUT") {
      if (parts) parts.set(Number(query.get("partNumber")), body);
      else objects.set(key, body);
      return say(200, "", { etag: `"${sha(body).slice(0, 8)}"` });
    }
    if (parts) uploads.delete(upload);
    if (request.method === "POST" && parts) objects.set(key, Buffer.concat([...parts.values()]));
    else if (request.method === "DELETE" && !parts) objects.delete(key);
    return say(request.method === "DELETE" ? 204 : 200, "<Done/>");
  });
  return { asked, objects, uploads, url };
}

function isSigned({ headers, method, url = "" }: IncomingMessage, body: Buffer): boolean {
  const [path = "", query = ""] = url.split("?");
  const [, day = "", names = "", signature] =
    /Credential=[^/]+\/(\d+)\/.*SignedHeaders=([^,]+), Signature=(\w+)/.exec(headers.authorization ?? "") ??
    [];
  const hash = String(headers["x-amz-content-sha256"]);
  const signed = names.split(";").map((name) => `${name}:${headers[name]}\n`);
  const text = [method, path, query.split("&").sort().join("&"), signed.join(""), names, hash].join("\n");
  const hmac = (key: Buffer | string, data: string) => createHmac("sha256", key).update(data).digest();
  const key = [day, "us-east-1", "s3", "aws4_request"].reduce<Buffer | string>(hmac, `AWS4${secret}`);
  const toSign = `AWS4-HMAC-SHA256\n${headers["x-amz-date"]}\n${day}/us-east-1/s3/aws4_request\n${sha(text)}`;
  const isWhole = hash === "UNSIGNED-PAYLOAD" || hash === sha(body);
  return isWhole && hmac(key, toSign).toString("hex") === signature;
}

async function place(prefix = "Büro + Heim/") {
  const { url, ...server } = await bucket();
  const [phone] = await phones(1);
  const wire = new Wire(url, () => phone.clock.stir());
  const s = { endpoint: await wire.url(), bucket: "backups", prefix, access };
  const destination = (given = secret) =>
    destinationFor({ id: "p1", kind: "s3", on: true, s }, { platform: phone.platform, secret: given });
  return { ...server, destination, phone, prefix, wire };
}

keepsItsPromises("a bucket", async () => {
  const { destination, objects, phone, prefix, wire } = await place();
  return {
    ...{ phone, destination: () => destination() },
    stored: async () => [...objects.keys()].sort(),
    leave: async (name) => void objects.set(prefix + name, Buffer.alloc(1)),
    ...{ cut: () => wire.cut(), mend: () => wire.mend() },
  };
});

test("what is too large for one request goes in parts, and leaves none behind when it fails", async () => {
  const { asked, destination, objects, phone, prefix, uploads } = await place("");
  const size = 64 * 1_048_576 + 1;
  const path = `${phone.platform.files.support}/large`;
  await phone.platform.files.write(path, new Uint8Array(size).fill(7));
  await destination().upload(path, backup);
  expect(objects.get(prefix + backup)?.length).toBe(size);
  expect(asked.filter((call) => call.includes("partNumber"))).toHaveLength(5);
  await expect(destination("wrong").upload(path, backup)).rejects.toMatchObject({ code: "auth" });
  expect(uploads.size).toBe(0);
});
