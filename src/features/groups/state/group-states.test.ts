import { expect, test } from "vitest";
import { seconds } from "#test/clock.ts";
import { groupChat, makeGroup, noticesAt, trio } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { phones } from "#test/phone.ts";

test("a new group reaches people who aren't contacts, and no request comes of it", async () => {
  const { a, b, c, gid } = await trio();
  for (const phone of [b, c]) {
    expect(groupChat(phone, gid).group).toEqual(groupChat(a, gid).group);
    expect(await noticesAt(phone, gid)).toEqual([
      "You were added to “Sailors” · 3 members. End-to-end encrypted, quantum-safe.",
    ]);
    expect(phone.app.conversations.byAccount(idOf(a))).toBeUndefined();
  }
  expect(await a.app.messageStore.loadOutbox()).toEqual([]);
});

test("changes made behind a dead wire outlive a kill, and reach the members, the removed one and the user's tablet", async () => {
  const [a, b, c] = await phones(3, { registered: true });
  const tablet = await a.another();
  await a.app.devices.refreshDevices();
  a.wire.swallow();
  const gid = await makeGroup(a, [b, c]);
  await a.app.groups.admin.groupRename(groupChat(a, gid), "Pirates");
  await a.app.groups.admin.groupRemoveMember(groupChat(a, gid), idOf(c));
  await a.kill();
  a.wire.mend();
  await a.start();
  await a.clock.skip(seconds(15));
  const members = [idOf(a), idOf(b)];
  for (const phone of [a, tablet, b, c])
    expect(groupChat(phone, gid)).toMatchObject({
      contact: { nickname: "Pirates" },
      group: { epoch: 3, members },
    });
  expect((await noticesAt(c, gid)).at(-1)).toMatch(/ removed you$/);
});
