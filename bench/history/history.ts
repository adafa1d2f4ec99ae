/*
 * Fills databases with made-up histories of different sizes and times the same store calls on
 * each. Every history has a slot, which is a database file of its own, and writeHistory fills it
 * with plain SQL instead of sending messages one by one. The timing then goes through the
 * platform's message store, which is opened anew for each call. So all slots have to be written
 * before their comparisons run, and both steps must use the same key and folder.
 */
import { amplified } from "#features/zidure/private-varos/private-varos.ts";
import { databasesIn } from "#platform/node/database.ts";
import type { NodePlatform } from "#platform/node/node-platform.ts";
import type { Remote } from "#platform/platform.ts";
import { MessageStore } from "#storage/message-store.ts";
import { report } from "../report.ts";

const key = "key";
/**
 * An odd number, so the median is a time that was really measured.
 */
const rounds = 15;

/** What people wait for must not grow with the years: it's compared between 1,000,000 messages and 10,000. */
export async function benchHistory(machine: NodePlatform): Promise<void> {
  const started = performance.now();
  const write = (slot: string, messages: number, chats: number) =>
    writeHistory({ folder: machine.files.support, key, slot, messages, chats });
  // This gives 1,000 messages to each of 1,000 chats. "many" keeps the number of chats, with 10
  // messages in each, and "long" keeps the 1,000 messages per chat, with 10 chats.
  write("years", 1_000_000, 1000);
  // As many chats, and chats as long as those.
  write("many", 10_000, 1000);
  write("long", 10_000, 10);
  console.log(`histories written in ${((performance.now() - started) / 1000).toFixed(0)} s`);

  // The other slot should match the large one in what the call may well depend on, such as the
  // number of chats for the list or the length for a single chat. Then a difference comes from the
  // size of the whole history.
  const compare = async (
    what: string,
    other: string,
    call: (store: Store, chat: string) => Promise<unknown>,
  ) =>
    report(
      what,
      ["1,000,000 messages", await median(machine, "years", call)],
      ["10,000", await median(machine, other, call)],
    );
  await compare("starting, until the chats show", "many", (store) => store.loadConversations(false));
  await compare("loading a chat", "long", (store, chat) => store.loadWindow(chat, false));
  await compare("searching a chat", "long", (store, chat) => store.searchMessages(chat, "nobody wrote this"));
  await compare("searching all chats", "long", (store) => store.searchAllMessages("dinner"));
  // The written times end at 1,700,999,999,000, which has passed, so no message is later than the
  // clock given here.
  await compare("following a clock that was set right", "many", (store) => store.dateNoLater(Date.now(), 0));

  const writeVaro = (slot: string, messages: number, replies: number) =>
    writeHistory({ folder: machine.files.support, key, slot, messages, chats: 1, replies });
  // The first 100,000 are posts and the other 5,000 answer the last of them. The small one has the
  // same shape at a hundredth of the size.
  writeVaro("varo", 105_000, 5000);
  writeVaro("small", 1050, 50);
  const posts = (store: Store) => store.loadVaroPosts(`c${"0".repeat(32)}`, { like: amplified, most: 40 });
  report(
    "the newest posts of a private Varo",
    ["100,000 posts and 5,000 replies to the last one", await median(machine, "varo", posts)],
    ["1,000 and 50", await median(machine, "small", posts)],
  );
}

type Store = Remote<MessageStore>;

/**
 * Gives a piece of SQL and not an id: the argument is pasted in as an expression. For 255 SQLite
 * makes a "c", 30 zeros and "ff" of it, the same form that median builds in JavaScript.
 */
const chatId = (number: string) => `printf('c%032x', ${number})`;

/** Chat after chat gets a message, so on the disk those of one chat lie far apart, as they do in life. */
export function writeHistory(to: {
  folder: string;
  key: string;
  slot: string;
  messages: number;
  chats: number;
  /** So many of the user's own messages are filed in a notebook. */
  references?: number;
  /** So many of the last messages answer the one before them. */
  replies?: number;
}): void {
  const { folder, key, slot, messages, chats, references, replies } = to;
  const databases = databasesIn(folder);
  const store = new MessageStore(slot, databases);
  // Opening and closing the store once creates the tables that the SQL below fills.
  store.open(key, 0);
  store.close();
  const db = databases.open(`velmura_messages${slot && `-${slot}`}.db`, key);
  db.run("PRAGMA synchronous = OFF");
  // A negative size is in KiB, so this allows about 1 GB of cache.
  db.run("PRAGMA cache_size = -1000000");
  // Counts from 0, so 3 gives 0, 1 and 2. The first row comes without a condition, so less than 1
  // can't be asked for.
  const count = (to: number) =>
    `WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < ${to - 1})`;
  db.transaction(() => {
    // They are made quicker once all is there. The next opening does that.
    const indexes = "SELECT name FROM sqlite_master WHERE type = 'index' AND name LIKE 'idx_messages%'";
    for (const { name } of db.all<{ name: string }>(indexes)) db.run(`DROP INDEX ${name}`);
    db.run(`${count(chats)} INSERT INTO contacts (id, nickname, handle, account_id, sort_ts)
      SELECT ${chatId("i")}, 'Chat ' || i, 'velmura:' || i, printf('%032x', i), i FROM n`);
    // Seven incoming messages take turns with seven own ones, one a second. With 1,000 chats, i =
    // 1005 goes to chat 5 as the own message "m1005", since 1005 / 7 is 143, an odd number.
    db.run(
      `${count(messages)}, m(i, mine, ts) AS (SELECT i, i / 7 % 2, 1700000000000 + i * 1000 FROM n)
      INSERT INTO messages (id, contact_id, body, mine, ts, sent_ts, wire_id, delivered_ts, read_ts, seen_ts)
      SELECT iif(mine, 'm', 'in') || i, ${chatId(`i % ${chats}`)}, substr(?, i % 991, 20 + i % 160), mine, ts, ts,
        'w' || i || '-AbCdEfGhIjKl', iif(mine, ts, NULL), iif(mine, ts, NULL), iif(mine, NULL, ts) FROM m`,
      "the river runs slowly under old bridges while we talk about dinner ".repeat(20),
    );
    // Rowids start at 1 in a table that was empty. With 105,000 messages and 5,000 replies, row
    // 100,000 is the parent of all the rows after it.
    if (replies)
      db.run(`UPDATE messages SET parent_wire = (SELECT wire_id FROM messages WHERE rowid = ${messages - replies})
        WHERE rowid > ${messages - replies}`);
    // Leaves only the transaction; the closing and reopening below still happen.
    if (!references) return;
    db.run("INSERT INTO contacts (id, nickname, handle) VALUES ('f:1', 'Notebook', '')");
    db.run(`INSERT INTO messages (id, contact_id, body, mine, ts, sent_ts, filed_from_chat, ref_wire)
      SELECT id, 'f:1', '', 1, ts, ts, contact_id, wire_id FROM messages WHERE mine = 1 LIMIT ${references}`);
  });
  db.close();
  // The dropped indexes come back here, so the first timed round doesn't have to pay for them.
  store.open(key, 0);
  store.walHealth(true);
  store.close();
}

/** Of calls that are each the first one after the opening. */
async function median(
  machine: NodePlatform,
  slot: string,
  call: (store: Store, chat: string) => Promise<unknown>,
): Promise<number> {
  const store = machine.messageStore(slot);
  const times: number[] = [];
  for (let round = 0; round < rounds; round++) {
    await store.open(key, 0);
    // Ten chats in turn, because "long" has no more than ten. Rounds 10 to 14 use chats 0 to 4
    // again.
    const chat = `c${(round % 10).toString(16).padStart(32, "0")}`;
    const started = performance.now();
    await call(store, chat);
    times.push(performance.now() - started);
    await store.close();
  }
  // The comparison makes the sort numeric, and 15 >> 1 picks index 7, the middle one.
  return times.sort((a, b) => a - b)[rounds >> 1] ?? 0;
}
