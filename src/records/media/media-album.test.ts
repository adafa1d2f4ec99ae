/*
 * Checks how messages sent as one album are gathered into rows, how an item's place is written
 * into a body and read back, and which status an album shows. The messages come from item, which
 * puts them into one album of three by one sender, so that a test names just what differs.
 */
import { expect, test } from "vitest";
import { type Json, type Message, type MessageStatus, newMessage } from "../message.ts";
import { contains, MediaAlbum, rowKey } from "./media-album.ts";

function item(id: string, albumIdx: number, more: Partial<Message> = {}): Message {
  return newMessage(id, false, "", 0, { mediaKind: "image", albumId: "a", albumIdx, albumN: 3, ...more });
}

test("an album stands where its first item came, in its own order, and no two senders share one", () => {
  const messages = [
    item("last", 2, { wireId: "wire", albumN: 4 }),
    newMessage("text", false, "Hi", 0),
    item("own", 1, { mine: true }),
    item("first", 0, { mediaKind: "video" }),
    item("bea's", 1, { senderId: "bea" }),
  ];
  // The first row stands where "last" came but shows "first", whose place is 0. Its count is 4,
  // the larger of the announced 4 and 3, though two items are there.
  const rows = MediaAlbum.rows(messages);
  expect(rows.map((row) => [rowKey(row), row.message.id, row.album?.length, row.albumCount])).toEqual([
    ["album:~peer|a", "first", 2, 4],
    ["text", "text", undefined, 0],
    ["album:~me|a", "own", 1, 3],
    ["album:bea|a", "bea's", 1, 3],
  ]);
  expect(rows.findIndex((row) => contains(row, "wire"))).toBe(0);
  expect(MediaAlbum.membersOf(messages, item("any", 1)).map(({ id }) => id)).toEqual(["first", "last"]);
  // Sorting happens in new arrays, so the caller's list keeps its order.
  expect(messages[0]?.id).toBe("last");
});

test.each<Partial<Message>>([
  { albumN: 1 },
  { albumIdx: -1 },
  { albumIdx: 3 },
  { deleted: true },
  { viewOnce: true },
  { system: true },
  { mediaKind: "file" },
])("a message with %j stands alone", (more) => {
  const odd = item("odd", 0, more);
  const messages = [item("other", 1), odd];
  expect(MediaAlbum.rows(messages)[1]).toEqual({ message: odd, albumCount: 0, albumGone: 0 });
  expect(MediaAlbum.membersOf(messages, odd)).toEqual([odd]);
});

test("a place in an album travels with its message, and nothing else is taken for one", () => {
  const id = MediaAlbum.newId();
  const body = MediaAlbum.wire(item("m", 2, { albumId: id }));
  expect(id).toHaveLength(16);
  expect(MediaAlbum.parse(body)).toEqual({ id, index: 2, count: 3 });
  expect(MediaAlbum.wire(item("m", 3))).toEqual({});
  // These are laid over a valid body with index 2 and count 3. The last one sets the index to 0 as
  // well, since a count of 1 would be refused for index 2 anyway.
  const odd: Json[] = [
    ...["", "a".repeat(33), "a=", "a.", "a\n", 7].map((ab) => ({ ab })),
    ...[31, "3", undefined].map((an) => ({ an })),
    ...[1.5, 3, -1].map((ai) => ({ ai })),
    { ai: 0, an: 1 },
  ];
  expect(odd.filter((change) => MediaAlbum.parse({ ...body, ...change }))).toEqual([]);
});

test("an album has come as far as the last of its items", () => {
  const of = (...all: MessageStatus[]) =>
    MediaAlbum.combinedStatus(all.map((status) => item("m", 0, { status })));
  expect([of("read", "sent", "delivered"), of()]).toEqual(["sent", "read"]);
});
