import type { AppState } from "#core/hall.ts";
import { type Message, newMessage } from "#records/message.ts";

const alertText = "Running late, will call you later.";

/** How long the alert may hold up the switch. */
const patience = 4000;

/**
 * Tells the chosen person, with an ordinary message, that the quiet switch was used. The account is locked and stays so:
 * its keys and its history are opened for this message alone, and no chat is loaded. Whatever fails, fails silently.
 */
export async function sendDuressAlert(app: AppState): Promise<void> {
  const { clock, connection, messageStore, secureStore } = app;
  try {
    const chat = (await secureStore.duressContact.read())?.trim();
    if (!chat) return;
    const peer = await openFor(app, chat);
    if (!peer) return;
    const message = newAlert(app);
    if (await clock.within(patience, () => duressAlertSend(app, peer, message)))
      await messageStore.insertMessage(chat, { ...message, status: "sent" }, { toDecoy: false });
  } catch {
    // Neither the screen nor the log may tell that there was an alert.
  } finally {
    // After a time-out, this also stops whatever is still being encrypted.
    connection.disconnect();
    app.identity = undefined;
  }
}

/** Gives the account that the chat is with, if that can be told anything. */
async function openFor(app: AppState, chat: string): Promise<string | undefined> {
  const { accounts, blocks, clock, contacts, messageStore, rows, storeBoot } = app;
  const key = await storeBoot.dbKeyFor();
  if (!key || !(await rows.open()) || !(await messageStore.open(key, clock.now())).open) return undefined;
  const peer = await messageStore.accountIdOfContact(chat);
  if (!peer || blocks.isBlocked(peer) || contacts.isOfficial(peer)) return undefined;
  app.identity = await accounts.storedIdentity();
  return app.identity && peer;
}

/** The message that warns trusted contacts. Its ids come from the time, since the counters of messages are only known with the chats. */
function newAlert({ clock, connection, outgoing }: AppState): Message {
  const now = clock.now();
  const time = (now * 1000).toString(36);
  const wireId = outgoing.newWireId().replace(/^w\d+/, `wq${time}`);
  const sentAt = connection.sharedNow;
  return newMessage(`mq${time}`, true, alertText, now, { sentAt, status: "sending", wireId });
}

/** Over the anonymous lane only, so that nothing arrives meanwhile. Gives whether the relay has taken it. */
async function duressAlertSend(app: AppState, peer: string, message: Message): Promise<boolean> {
  const opened = await app.connection.connectLaneAlone();
  if (!opened) return false;
  const { channel, lane } = opened;
  const dropped = lane.failed;
  if (!(await app.outgoing.sendTextOnce(peer, message, { late: patience, exception: "alert" }))) return false;
  await channel.sendChain;
  // The wait ends with the lane, which is closed after the time-out.
  // An envelope that couldn't be sealed waits for the other connection, which is never opened.
  return (await lane.settled(Number.POSITIVE_INFINITY)) && channel.quiet && lane.failed === dropped;
}
