import { createHash, createHmac } from "node:crypto";
import type { IncomingMessage } from "node:http";
import { serve } from "./server.ts";

/** Whoever has these may use the bucket. */
export const bucketKey = {
  access: "AKIAIOSFODNN7EXAMPLE",
  secret: "wJalrXUtnFEMI/K7MDENG/bPxRfiCYEXAMPLEKEY",
};

const sha = (data: string | Uint8Array) => createHash("sha256").update(data).digest("hex");

/**
 * A bucket "backups" that believes only what is signed, as it was really sent. It gives its list one by one. Like one with a lock, it takes
 * no file without its sum, and keeps what is only deleted.
 */
export async function bucket({ region = "us-east-1" } = {}) {
  const objects = new Map<string, Buffer>();
  const hidden = new Map<string, Buffer>();
  const uploads = new Map<string, Map<number, Buffer>>();
  /** Of uploads that were cut off: their keys, and when their only part came. */
  const cutOff = new Map<string, { key: string; at: number }>();
  const asked: string[] = [];
  /** What it answers in place of the truth, by the request's method: a status and a text. */
  const refusals: { [method: string]: [number, string] | undefined } = {};
  const { url } = await serve(async (request, response) => {
    const body = Buffer.concat(await request.toArray());
    const address = new URL(request.url ?? "", "http://bucket");
    const query = address.searchParams;
    const key = decodeURIComponent(address.pathname).replace("/backups/", "");
    asked.push(`${request.method} ${[...query.keys()].join(" ")}`.trim());
    const say = (status: number, text = "", headers = {}) => response.writeHead(status, headers).end(text);
    if (!isSigned(request, body, region)) return say(403, "<Code>SignatureDoesNotMatch</Code>");
    const refusal = refusals[request.method ?? ""];
    if (refusal) return say(...refusal);
    const upload = query.get("uploadId") ?? "";
    const parts = uploads.get(upload);
    if (request.method === "GET" && query.has("uploads")) {
      const one = ([id, { key }]: [string, { key: string }]) =>
        `<Upload><Key>${key}</Key><UploadId>${id}</UploadId><Initiated>2026-01-05T09:30:00Z</Initiated></Upload>`;
      return say(200, `<List>${[...cutOff].map(one).join("")}</List>`);
    }
    if (request.method === "GET" && upload) {
      const time = new Date(cutOff.get(upload)?.at ?? Number.NaN).toISOString();
      return say(200, `<List><Part><LastModified>${time}</LastModified></Part></List>`);
    }
    if (request.method === "DELETE" && cutOff.delete(upload)) return say(204);
    const version = query.get("versionId");
    if (request.method === "GET" && query.has("versions")) {
      const one = (key: string) =>
        `<DeleteMarker><Key>${key}</Key><VersionId>mark</VersionId></DeleteMarker><Version><Key>${key}</Key><VersionId>1</VersionId></Version>`;
      const names = [...hidden.keys()].filter((name) => name.startsWith(query.get("prefix") ?? ""));
      return say(200, `<List>${names.map(one).join("")}</List>`);
    }
    if (request.method === "DELETE" && version) {
      const file = hidden.get(key);
      // Without its mark it can be seen again.
      if (version === "mark" && file) objects.set(key, file);
      hidden.delete(key);
      return say(204);
    }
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
      const sum = createHash("md5").update(body).digest("base64");
      if (request.headers["content-md5"] !== sum) return say(400, "<Code>InvalidRequest</Code>");
      if (parts) parts.set(Number(query.get("partNumber")), body);
      else objects.set(key, body);
      return say(200, "", { etag: `"${sha(body).slice(0, 8)}"` });
    }
    if (parts) uploads.delete(upload);
    if (request.method === "POST" && parts) objects.set(key, Buffer.concat([...parts.values()]));
    else if (request.method === "DELETE" && !parts) {
      const file = objects.get(key);
      if (file) hidden.set(key, file);
      objects.delete(key);
    }
    return say(request.method === "DELETE" ? 204 : 200, "<Done/>");
  });
  return { asked, cutOff, hidden, objects, refusals, uploads, url };
}

function isSigned({ headers, method, url = "" }: IncomingMessage, body: Buffer, region: string): boolean {
  const [path = "", query = ""] = url.split("?");
  const [, day = "", names = "", signature] =
    /Credential=[^/]+\/(\d+)\/.*SignedHeaders=([^,]+), Signature=(\w+)/.exec(headers.authorization ?? "") ??
    [];
  const hash = String(headers["x-amz-content-sha256"]);
  const signed = names.split(";").map((name) => `${name}:${headers[name]}\n`);
  const text = [method, path, query.split("&").sort().join("&"), signed.join(""), names, hash].join("\n");
  const hmac = (key: Buffer | string, data: string) => createHmac("sha256", key).update(data).digest();
  const key = [day, region, "s3", "aws4_request"].reduce<Buffer | string>(hmac, `AWS4${bucketKey.secret}`);
  const toSign = `AWS4-HMAC-SHA256\n${headers["x-amz-date"]}\n${day}/${region}/s3/aws4_request\n${sha(text)}`;
  const isWhole = hash === "UNSIGNED-PAYLOAD" || hash === sha(body);
  return isWhole && hmac(key, toSign).toString("hex") === signature;
}
