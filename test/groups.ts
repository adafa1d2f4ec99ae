import type { Conversation } from "#records/conversation.ts";
import type { Group } from "#records/group.ts";
import type { Json, Message } from "#records/message.ts";
import { seconds } from "./clock.ts";
import { idOf } from "./letters.ts";
import { type Phone, type PhoneOptions, phones } from "./phone.ts";

/** Three in the group "Sailors". `a` has made it and is its admin; `b` and `c` have no chat with anybody. */
export async function trio(
  options: PhoneOptions = {},
): Promise<{ a: Phone; b: Phone; c: Phone; gid: string }> {
  const [a, b, c] = await phones(3, { ...options, registered: true });
  return { a, b, c, gid: await makeGroup(a, [b, c]) };
}

/** Gives the group's id, once the members have heard of it. To them it is as if a friend had put them there. */
export async function makeGroup(maker: Phone, others: readonly Phone[], name = "Sailors"): Promise<string> {
  const { admin } = maker.app.groups;
  const group = (await admin.createGroup(name, others.map(idOf)))?.group;
  if (!group) throw new Error(admin.lastGroupError);
  for (const { app } of others) app.groups.welcome.admit(group.id);
  await maker.clock.settle();
  return group.id;
}

/** The group's chat on this phone, as it stands after restarts and locks. */
export function groupChat({ app }: Phone, gid: string): Conversation & { group: Group } {
  const chat = app.groups.groupConvo(gid);
  if (!chat?.group) throw new Error("no such group");
  return chat as Conversation & { group: Group };
}

/** Sends any body pairwise, as a device with other rules could, and waits for what comes of it. */
export async function sendBody(from: Phone, to: Phone, body: Json): Promise<void> {
  const isTaken = await from.app.outgoing.sealFanOut(idOf(to), body, { exception: "groupItem" });
  if (!isTaken) throw new Error("the relay hasn't taken it");
  await from.clock.settle();
}

/** The notices that the history has in the group's chat. */
export async function noticesAt({ app }: Phone, gid: string): Promise<string[]> {
  const messages = await app.messageStore.loadAllMessages(`g:${gid}`);
  return messages.filter(({ system }) => system).map(({ text }) => text);
}

/** A trio in which everybody knows that the others read chains, and has handed theirs over. The chat is empty. */
export async function chainedTrio(): ReturnType<typeof trio> {
  const three = await trio();
  await shareChains([three.a, three.b, three.c], three.gid);
  return three;
}

/** The first round goes pairwise and makes the members known to each other. */
export async function shareChains(members: readonly Phone[], gid: string): Promise<void> {
  for (const round of ["Hello", "Hello again"]) {
    for (const member of members) await sayIn(member, gid, round);
    await members[0]?.clock.skip(seconds(20));
  }
  for (const member of members) await member.app.conversations.clearChat(groupChat(member, gid));
}

/** Sends a text, waits for what comes of it at once, and gives its message. */
export async function sayIn(phone: Phone, gid: string, text: string): Promise<Message> {
  const chat = groupChat(phone, gid);
  await phone.app.outgoing.sendMessage(chat, text);
  const message = chat.messages.findLast((one) => one.mine && one.text === text);
  await phone.clock.settle();
  if (!message) throw new Error("no message");
  return message;
}

/** What people have written in the group's chat, as the history has it. */
export async function writtenAt({ app }: Phone, gid: string): Promise<Message[]> {
  return (await app.messageStore.loadAllMessages(`g:${gid}`)).filter(({ system }) => !system);
}

export async function textsAt(phone: Phone, gid: string): Promise<string[]> {
  return (await writtenAt(phone, gid)).map(({ text }) => text);
}

/** Gives a function that tells which envelopes under a chain the relay has been sent since. */
export function watchChained({ relay }: Phone) {
  const from = relay.test.received.length;
  return () => relay.test.received.slice(from).filter(({ ciphertext }) => ciphertext.startsWith("gs1."));
}
