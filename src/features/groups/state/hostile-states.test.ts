/*
 * Has a stranger send the user signed group invitations whose states carry extra nested or very
 * long fields, then reads the chats back from the user's store. The invitations go out one after
 * another through the relay, and the checks run inside the user's window. Each group must be
 * listed, and the extra text must not be stored with it.
 */
import { expect, test, vi } from "vitest";
import type { AppState } from "#app/app-state.ts";
import { toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { newGroup } from "#records/group.ts";
import type { Json } from "#records/message.ts";
import { atHome, inWindow, somebody } from "#test/at-home.ts";
import { signedTextOf, writeState } from "./state-form.ts";

/** Begins a group with the user. `more` is part of its signed state. */
async function invite(stranger: AppState, user: string, id: string, more: Json): Promise<void> {
  const by = stranger.relayAccountId ?? "";
  // `more` is spread in before signing, so the signature covers the extra fields too.
  const meta = { ...writeState(newGroup(id, id, [by, user], [by], 1, by), "create", by, new Map()), ...more };
  const sig = toBase64(stranger.identity?.sign(utf8(signedTextOf(meta) ?? "")) ?? new Uint8Array());
  const body = { grp: { id, e: 1 }, grp_meta: meta, sig };
  expect(await stranger.outgoing.sealFanOut(user, body, { exception: "repair" })).toBe(true);
}

test("a stranger's group, however deep or long its state, doesn't keep the chats from being read", {
  timeout: 180_000,
}, async () => {
  const { page, relay } = await atHome();
  const stranger = await somebody(relay);
  const user = await inWindow(page, (app) => app.relayAccountId ?? "");
  const long = "y".repeat(60_000);
  // The bridge carries 100 levels, and a group lies deeper in the list of chats than in the call that writes it.
  const states = [
    ...[93, 94, 95, 96, 97].map((depth) => ({ x: JSON.parse("[".repeat(depth) + "]".repeat(depth)) })),
    { x: long, echo: { hd: "varo", k: "key", tp: [long] } },
  ];
  for (const [n, more] of states.entries()) await invite(stranger, user, `g${n}`, more);
  // The six invitations are numbered from 0, so g5 is the last one sent.
  await vi.waitUntil(() => inWindow(page, ({ groups }) => groups.groupOf("g5") !== undefined), 60_000);

  const groups = await inWindow(page, async ({ messageStore }) =>
    (await messageStore.loadConversations(false)).flatMap(({ group }) => group ?? []),
  );
  expect(groups).toHaveLength(states.length);
  // One copy of `long` has 60,000 characters, so this fails if even one is kept.
  expect(JSON.stringify(groups).length).toBeLessThan(10_000);
});
