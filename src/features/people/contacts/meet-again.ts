import type { AppState } from "#core/hall.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";

/**
 * A relay makes the ids of accounts, and the words their keys. So a friend has another id at a new relay, or where theirs had lost the
 * account, and nobody else can sign for it with the keys that are known here. Their chat goes on under it then, and all that the user has
 * decided about them holds. Gives whether that is so.
 */
export async function meetAgain(app: AppState, account: string): Promise<boolean> {
  const { peerDevices } = app;
  let hasMet = false;
  for (const former of await formerIdsOf(app, account)) {
    // Whoever has left these keys for new words is still there under the id, and somebody else may have found the old words.
    await peerDevices.bundles.get(former).catch(() => {});
    if (!peerDevices.gonePeers.has(former) || !isKnown(app, former)) continue;
    await goOn(app, former, account);
    hasMet = true;
  }
  return hasMet;
}

/** The other ids under which the user knows whoever has these keys. */
async function formerIdsOf(app: AppState, account: string): Promise<string[]> {
  const { contacts, relayAccountId, rows } = app;
  const { falseSigningKeys, peerDeviceLists, peerIdKeys, peerPqSigningKeys, peerSigningKeys } = rows;
  const identity = peerIdKeys.get(account);
  const signing = peerSigningKeys.get(account);
  // A relay can name anybody's keys for an account. The list of its devices was signed with them, and names it.
  const isProven = identity && signing && peerDeviceLists.has(account) && !falseSigningKeys.has(account);
  if (!isProven || account === relayAccountId || contacts.isOfficial(account)) return [];
  const found: string[] = [];
  for (const [one, key] of peerSigningKeys.all) {
    if (key !== signing || one === account || peerIdKeys.get(one) !== identity || !isKnown(app, one))
      continue;
    const isSame = (await peerPqSigningKeys.read(one)) === (await peerPqSigningKeys.read(account));
    if (isSame && !falseSigningKeys.has(one)) found.push(one);
  }
  return found;
}

function isKnown({ blocks, conversations }: AppState, account: string): boolean {
  return Boolean(conversations.byAccount(account) || blocks.isBlocked(account) || blocks.flagsFor(account));
}

async function goOn(app: AppState, from: string, to: string): Promise<void> {
  const { conversations, log, outbox, requests } = app;
  const chat = conversations.byAccount(from);
  const since = conversations.byAccount(to);
  // Another id lets nobody in.
  const hasToAsk = requests.isRequest(from) && (!since || requests.isRequest(to));
  if (hasToAsk) await requests.quarantine(to);
  if (chat) await join(app, chat, to, since);
  if (chat && !hasToAsk) requests.letIn(chat);
  await app.announceAtOnce("metAgain", from, to);
  log("contact", "met_again", { acct: shortId(to), from: shortId(from) });
  if (!chat) return;
  await outbox.readdress(chat.contact.id, from, to);
  await outbox.missed.send(to);
  app.changed();
}

/** What has begun `since` under the new account becomes part of the chat. */
async function join(
  app: AppState,
  chat: Conversation,
  account: string,
  since: Conversation | undefined,
): Promise<void> {
  const { chatHistory, conversations, home, messageStore } = app;
  const { contact, sortTs, unread } = chat;
  const short = account.slice(0, 6);
  // Whom the user hasn't named is called by their account.
  const nickname = contact.nickname === contact.accountId?.slice(0, 6) ? short : contact.nickname;
  if (since) conversations.unlist(since);
  conversations.reassign(chat, { ...contact, accountId: account, nickname, handle: `velmura:${short}` });
  chat.unread += since?.unread ?? 0;
  try {
    const isJoined = !since || (await messageStore.mergeContactRows(since.contact.id, contact.id)) >= 0;
    const isKept = isJoined && (await messageStore.upsertContact(chat.contact, { unread: chat.unread }));
    if (!isKept) throw new Error("the chat can't be kept");
  } catch (error) {
    conversations.reassign(chat, contact);
    chat.unread = unread;
    if (since) await conversations.reload();
    throw error;
  }
  if (!since) return;
  chat.sortTs = Math.max(sortTs ?? 0, since.sortTs ?? 0);
  chat.historyComplete = false;
  home.goOnIn(chat, since);
  await chatHistory.loadWindow(chat);
}
