/*
 * Exports evidence from a real app and reads the written file back, to check where it lands, what
 * it says and when it is refused. `withProofs` prepares a chat whose messages arrive with a stored
 * proof, so a refusal comes from the message itself or from what was done to it.
 */
import { readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { expect, test } from "vitest";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { type Message, noSave } from "#records/message.ts";
import { friends } from "#test/friends.ts";
import { heard } from "#test/history.ts";

const item = { p: '{"text":"hi"}', k: "k", t: "t", b: "b", s: "s" };

async function withProofs() {
  const { a, atA } = await friends();
  const { app } = a;
  const { accountId: sender = "", id } = atA.contact;
  async function arrives(text: string, more?: Partial<Message>): Promise<Message> {
    const message = heard(text, 1, more);
    await app.conversations.add(atA, message);
    // Stored under the same contact, sender and wire id by which `exportEvidence` looks it up. If
    // one differed, the result would be `no_proof`.
    await app.messageStore.keepFrank(id, sender, message.wireId ?? "", item, 1);
    return message;
  }
  async function exported(message: Message) {
    const made = await app.evidence.exportEvidence(atA, message);
    // A refusal carries `why` and no path, so there is no file to read.
    return made.why ? made : { ...made, says: JSON.parse(await readFile(made.path, "utf8")) };
  }
  return { app, arrives, chat: atA, exported, sender };
}

test("evidence stays in the scratch folder, whatever the sender has called the message", async () => {
  const { app, arrives, exported, sender } = await withProofs();
  // Three ids try to climb out of the folder with slashes or backslashes. The last takes 800 bytes
  // in UTF-8, far above the 255 that a file name may have.
  for (const wireId of ["../../../e", "/../../e", "..\\..\\e", "ü".repeat(400)]) {
    const made = await exported(await arrives(wireId, { wireId }));
    expect(dirname(made.path ?? "")).toBe(app.storage.dirFor("tmp"));
    expect(made).toHaveProperty("says", {
      kind: "velmura-evidence",
      v: 1,
      exported_at: new Date(app.clock.now()).toISOString(),
      recipient: app.relayAccountId,
      sender,
      chat: "direct",
      item,
    });
  }
});

test("there is no evidence of what was edited, and none of what wasn't received to be kept", async () => {
  const { app, arrives, chat, exported } = await withProofs();
  const edited = await arrives("edited");
  // The message passed to the export is still provable by its own fields, so the refusal shows
  // that the edit left no stored proof to be found.
  await app.messageStore.updateMessageText(chat.contact.id, edited.id, "harmless");
  expect(await exported(edited)).toEqual({ why: "no_proof" });
  for (const more of [{ mine: true }, { viewOnce: true }, { mediaKind: "pay" }] as const)
    expect(await exported(await arrives(JSON.stringify(more), more))).toEqual({ why: "not_received" });
});

test("a file goes along with its fingerprint, unless its sender forbade saving it", async () => {
  const { app, arrives, exported } = await withProofs();
  const { key, path } = await app.storage.sealAndWrite("media", "photo", utf8("abc"));
  const photo = { mediaKind: "image", mediaPath: path, mediaKey: key } as const;
  expect(await exported(await arrives("free", photo))).toMatchObject({
    file: expect.any(String),
    says: { file: { sha256: "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad" } },
  });
  // Forbidding to save holds back the media and not the evidence, which names the reason instead.
  // `JSON.stringify` leaves out undefined fields, so `file` is missing altogether.
  const held = await exported(await arrives("held", { ...photo, perms: noSave }));
  expect(held).toMatchObject({ file: undefined, says: { file_held: "no_save" } });
  expect(held).not.toHaveProperty("says.file");
});
