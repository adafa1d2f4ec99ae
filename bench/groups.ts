import { randomUUID } from "node:crypto";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import type { AppState } from "#app/app-state.ts";
import { distributionOf, GroupChainIn } from "#crypto/groups/group-chain.ts";
import { groupKeys } from "#crypto/groups/group-keys.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Group, mostMembers } from "#records/group.ts";
import { chatWith, newPhone } from "./phone.ts";
import { median, report } from "./report.ts";

const waiting = 5000;
const manyChains = 1000;

/**
 * A full group against a chat of two, between the same two phones; the other members are made up. Writing should cost at
 * most 3 times as much, and reading what has piled up at most 1.5 times, with a ring that takes less than 50 MB.
 */
export async function benchGroups(relay: string): Promise<void> {
  const { app: ann, stop: stopAnn } = await newPhone(relay);
  const { app: bob, stop: stopBob } = await newPhone(relay);
  const ofTwo = await chatWith(ann, bob);
  const ofTwoAtBob = await chatWith(bob, ann);
  const ofGroup = (await ann.groups.admin.createGroup("Sailors", [bob.relayAccountId ?? ""])) as Conversation;
  const group = ofGroup.group as Group;
  for (const chat of [ofTwo, ofGroup]) await write(ann, chat, 1);
  while (!ann.sealing.gk1Ok(bob.relayAccountId ?? "")) await ann.clock.sleep(100);
  const madeUp = Array.from({ length: mostMembers - 2 }, () => randomUUID());
  for (const { groups } of [ann, bob])
    await groups.known.keep({ ...group, members: [...new Set([...group.members, ...madeUp])] });
  for (const member of madeUp) {
    ann.rows.gk1Devs.set(member, new Set(["d"]));
    ann.peerDevices.setPeerDevices(member, [{ id: "d" }], new Map());
  }
  const ringSize = await fillRing(bob, group.id, madeUp);

  /** A chain lasts for 2,000 texts, and each portion gets one that the made-up members count as having. */
  const writeInGroup = async (count: number) => {
    await ann.groups.ownChains.gkRekeyGroups(() => true);
    const chain = await ann.groups.ownChains.gkChainFor(group);
    if (chain) await ann.groups.ownChains.noteHolders(chain, madeUp);
    await write(ann, ofGroup, 1);
    return write(ann, ofGroup, count - 1);
  };
  const drain = async (chat: Conversation, writePortion: (count: number) => Promise<number>) => {
    await bob.clock.sleep(8000);
    // Ann would send again what she thinks hasn't arrived, and bob would read that among what is measured.
    while ((await ann.messageStore.loadUndelivered(0)).some(([chat]) => chat === ofTwo.contact.id))
      await ann.clock.sleep(100);
    bob.connection.disconnect();
    const writing: number[] = [];
    for (let portion = 0; portion < 5; portion++) writing.push(await writePortion(waiting / 5));
    const goal = chat.unread + waiting;
    const started = performance.now();
    await bob.connection.connectChannel();
    await bob.until(() => chat.unread >= goal);
    return { writing: median(writing), reading: (performance.now() - started) / waiting };
  };
  const two = await drain(ofTwoAtBob, (count) => write(ann, ofTwo, count));
  const many = await drain(bob.groups.groupConvo(group.id) as Conversation, writeInGroup);
  report("writing a text", [`to ${mostMembers - 1} members`, many.writing], ["to one person", two.writing]);
  report("a text that waited", ["in a group", many.reading], ["of one person", two.reading]);
  console.log(`${manyChains} chains in the ring take ${(ringSize / 1e6).toFixed(0)} MB`);
  await Promise.all([stopAnn(), stopBob()]);
}

/** Milliseconds for each, until the relay has taken the last. */
async function write(app: AppState, chat: Conversation, count: number): Promise<number> {
  const started = performance.now();
  for (let sent = 0; sent < count; sent++) await app.outgoing.sendMessage(chat, "See you at eight?");
  await app.outbox.flushOutbox();
  return (performance.now() - started) / count;
}

/** Gives the bytes that the chains take, once an unknown envelope has been looked for in each. */
async function fillRing({ groups }: AppState, gid: string, members: readonly string[]): Promise<number> {
  setFlagsFromString("--expose-gc");
  const used = () => {
    runInNewContext("gc()");
    const { arrayBuffers, heapUsed } = process.memoryUsage();
    return arrayBuffers + heapUsed;
  };
  const before = used();
  for (let count = 0; count < manyChains; count++) {
    const given = distributionOf(groupKeys.newChain(gid, "", 0), "d");
    const chain = GroupChainIn.fromDistribution(gid, members[count % members.length] ?? "", given);
    await groups.receivedChains.take(chain);
    chain.seek(new Uint8Array(8));
  }
  return used() - before;
}
