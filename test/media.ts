import { createHash, randomBytes } from "node:crypto";
import { readdir } from "node:fs/promises";
import { connect, type Socket } from "node:net";
import { pipeline } from "node:stream";
import { sealMedia } from "#crypto/media/media.ts";
import { decodeMediaKey, mediaKeyToWire } from "#crypto/media/media-key.ts";
import { noLimit } from "#net/channel/relay-item.ts";
import type { Json, Message } from "#records/message.ts";
import { chatOf, friends } from "./friends.ts";
import { idOf } from "./letters.ts";
import type { Phone } from "./phone.ts";
import { servePublic } from "./servers/server.ts";

/** A phone, or the friend of a window. */
type Sender = Pick<Phone, "app">;

/** Seals bytes in one piece and puts them on the relay. Gives the fields by which a body names them. */
export async function uploaded({ app }: Sender, plain: Uint8Array, holders?: number): Promise<Json> {
  const { blob, keyB64: key } = await sealMedia(plain);
  const blobId = await app.relay.uploadBlob("application/octet-stream", blob, { holders });
  return { blobId, key, size: plain.length };
}

/** Seals bytes in several parts and puts them on the relay. Gives the fields by which a body names them. */
export async function uploadedInParts({ app }: Sender, bytes: Uint8Array, holders?: number): Promise<Json> {
  const { program, relay, storage } = app;
  const { files, jobs } = program.platform;
  const plain = await storage.newScratchFile("plain");
  const sealed = await storage.newScratchFile("sealed");
  await files.write(plain, bytes);
  const key = decodeMediaKey(await jobs.sealFile({ plain, sealed }));
  if (!key) throw new Error("no key");
  const blobId = await relay.uploadBlobV2({ path: sealed, key, ...(holders && { holders }) }, () => {});
  await Promise.all([storage.disposeTmp(plain), storage.disposeTmp(sealed)]);
  return { blobId, ...mediaKeyToWire(key) };
}

/** Sends a body as it stands, past all that a sender would check. It doesn't wait for what comes of it. */
export async function sendBody(from: Phone, to: Phone, body: Json): Promise<void> {
  await from.app.outgoing.sendOnce(idOf(to), body, { late: noLimit });
}

/** Sends this under "media", and gives the message once the other side has done all that it does at once. */
export async function receiveMedia(from: Phone, to: Phone, media: Json): Promise<Message> {
  const mid = from.app.outgoing.newWireId();
  await sendBody(from, to, { mid, media });
  await to.clock.settle();
  const message = chatOf(to, from).messages.find(({ wireId }) => wireId === mid);
  if (!message) throw new Error("no message came");
  return message;
}

/** The names in the account's folders for media, files and plain copies. */
export async function filesAt({ app: { storage } }: Phone): Promise<string[]> {
  const folders = (["media", "files", "tmp"] as const).map((folder) => readdir(storage.dirFor(folder)));
  return (await Promise.all(folders)).flat().sort();
}

/** Bytes that differ from chunk to chunk. Compare them with `digestOf`: a failed comparison of megabytes takes minutes. */
export function noise(length: number): Uint8Array {
  return new Uint8Array(randomBytes(length));
}

export function digestOf(bytes: Uint8Array | undefined): string | undefined {
  return bytes && createHash("sha256").update(bytes).digest("hex");
}

/** Does something at the moment at which the first range of a download in parts is on the disk. */
export function inMidDownload({ app }: Phone, act: (message: Message) => unknown): Promise<Message> {
  const moving = () =>
    app.conversations.all
      .flatMap(({ messages }) => messages)
      .find((message) => app.media.transfers.progressOf(message));
  return new Promise((resolve, reject) => {
    const end = app.listen(() => {
      const message = moving();
      if (!message) return;
      end();
      Promise.resolve(act(message)).then(() => resolve(message), reject);
    });
  });
}

/** Two friends, of whom `b` is on mobile data. A relay on this computer costs nothing, so `b` reaches it by a public name. */
export async function friendsOnMobileData() {
  const { dialler, server, url } = await servePublic(() => {});
  const both = await friends({ build: { dialler } });
  const { app, platform, wire } = both.b;
  const { port } = new URL(await wire.url());
  server.removeAllListeners("secureConnection").on("secureConnection", (near: Socket) => {
    pipeline(near, connect(Number(port), "127.0.0.1"), near, () => {});
  });
  let name = "wwan0";
  platform.net.interfaces = async () => [{ name, addresses: ["192.0.2.1"] }];
  await app.connection.setRelayUrl(url);
  await app.media.link.refreshLinkType();
  const backOnWiFi = () => {
    name = "wlan0";
  };
  return { ...both, backOnWiFi };
}

/** Afterwards `app.appLock.lockNow()` closes it. */
export async function armLock({ app: { appLock } }: Phone): Promise<void> {
  await appLock.setAppPin("739184");
  await appLock.setAppLockEnabled(true);
}
