/*
 * Runs the program's HTTP client against servers of the test, reached through the `dialler` that
 * `servePublic` hands out. The first test compares what the relay received with what the phone
 * wrote to its log. The second provokes the failures "timeout", "tls" and "refused", the last for
 * a request and a socket alike.
 */
import { expect, test } from "vitest";
import { phones } from "#test/phone.ts";
import { servePublic } from "#test/servers/server.ts";
import { pathOf } from "./address.ts";

test("a request reaches the relay over TLS, and leaves nothing personal in the log", async () => {
  const { url, dialler } = await servePublic((request, response) => {
    response.end(JSON.stringify({ path: request.url, proto: request.headers["x-velmura-proto"] }));
  });
  const [phone] = await phones(1, { build: { dialler } });
  const { http } = phone.program;
  // `pathOf` encodes what is put in, so the slashes in the id become %2F and "/../" can't climb
  // out of its place in the path.
  const path = pathOf`/api/b/${"0123456789abcdef0.cap/../x"}/got`;
  const reply = await http.ask({ method: "GET", url: `${url}${path}?token=secret` }, 6000);
  expect(reply.json).toEqual({
    path: "/api/b/0123456789abcdef0.cap%2F..%2Fx/got?token=secret",
    proto: "1;caps=send_batch,ephemeral,wake_class,routing,lost,board_gate,presence_many,chunked_media",
  });
  // The id is cut to six characters and the query is gone, so neither the full id nor the token
  // can be read back from the log.
  expect(phone.log.join("\n")).toMatch(
    /\[http\] get {2}\{"p":"\/api\/b\/012345…\/got","s":200,"ms":0,"b":\d+\}/,
  );
  expect(phone.log.join("\n")).not.toContain("secret");
  // Encoding leaves these three unchanged, and they would alter which path is meant, so `pathOf`
  // has to refuse them.
  for (const id of ["", ".", ".."]) expect(() => pathOf`/api/blobs/${id}`).toThrow();
});

test("what waits too long is ended, and nothing leaves this computer in the clear", async () => {
  const { url, dialler } = await servePublic((_, response) => response.write("half"));
  // This name leads to the same server, which can't prove that it is "forged.invalid"; hence "tls"
  // below.
  const forged = { "forged.invalid": Object.values(dialler)[0] ?? { address: "", port: 0 } };
  const [phone] = await phones(1, { build: { dialler: { ...dialler, ...forged } } });
  const { http } = phone.program;
  // The `catch` is attached before the clock moves, or the rejection would come while nobody
  // handles it.
  const late = http.ask({ method: "GET", url }, 6000).catch((error) => error);
  await phone.clock.skip(6000);
  expect(await late).toMatchObject({ code: "timeout", message: "timed out" });

  const stranger = http.ask({ method: "GET", url: "https://forged.invalid" }, 6000);
  await expect(stranger).rejects.toMatchObject({ code: "tls" });

  const plain = url.replace("https", "http");
  await expect(http.ask({ method: "GET", url: plain }, 6000)).rejects.toMatchObject({ code: "refused" });
  const socket = http.dialSocket({ url: plain.replace("http", "ws"), onMessage: () => {} });
  await expect(socket).rejects.toMatchObject({ code: "refused" });
});
