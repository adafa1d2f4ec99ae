/*
 * Looks for ways in which the quiet session could give the real account away or change it: by what
 * it can read, by what it writes to the disk, and by what goes out to the network or the screen.
 * `knownTo` turns what is within reach into one text that is searched for planted markers, and
 * `diskOf` takes digests to be compared before and after. The real account is checked first where
 * a result of nothing would otherwise prove nothing.
 */
import { createHash } from "node:crypto";
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { inviteUri } from "#features/people/invites/invite-link.ts";
import { chosenFile } from "#platform/chosen-file.ts";
import { minutes } from "#test/clock.ts";
import { chatOf, friends, say } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import { textsWithin } from "#test/memory.ts";
import type { Phone } from "#test/phone.ts";
import { armQuietSwitch, plantMarkers, switchOver } from "#test/quiet.ts";
import { sendPicture } from "#test/send-media.ts";
import { serve } from "#test/servers/server.ts";

/** All that the application holds, and all that it could ask the machine for. */
async function knownTo({ app, clock, platform, program }: Phone): Promise<string> {
  // Read from the program at each call, because the quiet session has its own of both.
  const { accountSlots, netMeter } = program;
  // These are stored and not necessarily in memory, so they are asked for as the application would
  // do it. The search is included because an index could still know texts whose chats are hidden.
  const asked = {
    secrets: await platform.secrets.readAll(),
    log: await platform.eventLog.export(),
    files: await platform.files.list(app.storage.dirFor("files")),
    chats: await app.messageStore.loadConversations(false),
    book: await app.discovery.book.read(),
    found: await app.chatHistory.searchAllChats("Marker"),
    calls: await app.messageStore.loadCallLog(),
  };
  // The parts of the machine are named apart from what is searched. What the application can get
  // out of them is already in `asked`.
  const machine = [program, platform, clock, ...Object.values(platform)];
  return [...(await textsWithin({ accountSlots, app, asked, netMeter }, machine))].join("\n");
}

/** A digest of each file, but for the quiet history. */
async function diskOf({ folder }: Phone): Promise<Record<string, string>> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  // The quiet history is meant to change. Going by the beginning of the name also leaves out files
  // beside it whose names merely go on after that.
  const files = entries.filter((entry) => entry.isFile() && !entry.name.startsWith("velmura_messages_b"));
  const digest = async (path: string) =>
    createHash("sha256")
      .update(await readFile(path))
      .digest("hex");
  return Object.fromEntries(
    await Promise.all(
      files.map(async ({ name, parentPath }) => [name, await digest(join(parentPath, name))]),
    ),
  );
}

test("nothing that the account keeps is within reach of the quiet session, but for its chosen chats", {
  timeout: 120_000,
}, async () => {
  const { a, b, atA } = await friends();
  const hidden = await a.beside();
  await hidden.register();
  const markers = await plantMarkers(a.app, hidden.app.relayAccountId ?? "");
  await a.clock.settle();
  // The person to be told is the hidden one, so the choice of who gets the alert must not show in
  // the quiet session either.
  await armQuietSwitch(a, [atA], a.app.conversations.byAccount(hidden.app.relayAccountId ?? ""));
  await say(a, hidden, "passed on");
  const from = chatOf(a, hidden);
  const passedOn = from.messages.filter(({ text }) => text === "passed on");
  // The text now belongs to the chosen chat and has to appear there, while the chat that it came
  // from stays hidden.
  await a.app.sharing.forwarding.forwardMessage(atA, { conversation: from, messages: passedOn });
  await a.app.chatSettings.toggleStar(atA);
  await a.app.contacts.renameContact(atA, "Bea");
  a.app.handles.learnStatus(b.app.relayAccountId ?? "", "At the sea");
  a.app.home.drafts.set(atA.contact.id, { text: "Marker draft" });
  await a.app.settings.set("calmMode", true);
  // Kept from the real account, to be compared with what the quiet session shows as its own
  // handle.
  const { myHandle } = a.app.handles;
  const foundIn = (known: string) => markers.filter((marker) => known.includes(marker));
  // The real account must yield every marker. Otherwise the empty list after the switch could just
  // mean that the search misses them.
  expect(foundIn(await knownTo(a))).toEqual(markers);

  await switchOver(a);
  expect(foundIn(await knownTo(a))).toEqual([]);
  const { chatSettings, handles, settings } = a.app;
  expect(chatOf(a, b).contact.nickname).toBe("Bea");
  // The session passes for a registered one, although its gate lets nothing through to the relay.
  expect([chatOf(a, b).messages.at(-1)?.text, a.app.connection.relayStatus]).toEqual([
    "passed on",
    "registered",
  ]);
  expect([chatSettings.isStarred(atA.contact.id), settings.calmMode]).toEqual([true, true]);
  expect([handles.myHandle, handles.statusOf(b.app.relayAccountId)]).toEqual([myHandle, "At the sea"]);
  // For arrays, `toMatchObject` compares the length too. The log must tell of an ordinary start
  // and nothing else, least of all of the switch.
  expect(await a.platform.eventLog.events()).toMatchObject([
    { action: "session_start" },
    { action: "unlocked" },
  ]);
});

test("what is done in the quiet session changes no file of the account", async () => {
  const { a, b, atA } = await friends();
  await armQuietSwitch(a, [atA]);
  const { mediaKey, mediaPath = "" } = await sendPicture(a, b);
  await a.app.sharing.waiting.keep([{ file: chosenFile(new File(["text"], "waiting.pdf")) }]);
  // Then there is the room for deletions, which says nothing of anybody.
  await a.clock.skip(minutes(1));
  await switchOver(a);
  // Taken only after the switch, since entering still works on the real account, for instance by
  // sending the alert and withdrawing reminders.
  const before = await diskOf(a);

  const { appLock, chatSettings, conversations, handles, settings, storage, storageUse } = a.app;
  // A picture of the chosen chat can be read here, so the session does reach real files and could
  // do them harm.
  expect(await storage.readSealed(mediaPath, mediaKey)).toBeDefined();
  await settings.set("calmMode", true);
  await appLock.setAppPin("739184");
  await appLock.setAppLockEnabled(true);
  await chatSettings.toggleMute(chatOf(a, b));
  handles.learnStatus(b.app.relayAccountId ?? "", "Written here");
  await a.app.discovery.book.take(
    chosenFile(new File(["BEGIN:VCARD\nTEL:+14155550123\nEND:VCARD\n"], "book.vcf")),
  );
  await a.app.discovery.links.setAddressBookOn(false);
  await sendPicture(a, b);
  // The chat has a picture whose file belongs to the real account as well. Deleting the chat here
  // must leave that file alone.
  await conversations.deleteConversation(chatOf(a, b));
  await storageUse.clearTemporary();
  // Gives work that is put off, such as clearing up, the time to run before the disk is compared.
  await a.clock.skip(minutes(20));
  expect(await diskOf(a)).toEqual(before);
});

test("no request leaves the quiet session, one under way is cut, and notices, tasks and links wait for the way back", async () => {
  // Filled in by `follow` below, so that the test can hand over a link as the host would.
  let openLink = (_link: string) => {};
  const deepLinks = {
    async follow(take: typeof openLink) {
      openLink = take;
    },
  };
  const { a, b, atA } = await friends({ parts: { deepLinks } });
  const c = await a.beside();
  await c.register();
  const invited = idOf(c);
  let requests = 0;
  // The server only counts and sends no answer, which keeps the first two requests under way until
  // the switch cuts them.
  const { url } = await serve(() => void requests++);
  const request = { method: "GET", url };
  // Without leave to show notices, an empty screen would prove nothing.
  a.screen.allowed = true;
  await armQuietSwitch(a, [atA]);
  await say(b, a, "on the screen");
  await a.app.pings.addPing(atA, undefined, {
    name: "Bea",
    action: "Call",
    at: a.clock.now() + minutes(5),
  });
  await a.app.deepLinks.initDeepLinks();
  // `allSettled` takes up both promises at once, so their failing in the middle of the switch
  // doesn't count as an unhandled rejection.
  const underWay = Promise.allSettled([a.program.http.send(request), a.platform.http.send(request)]);
  // Both must have reached the server before the switch, or they would be refused at the start
  // instead of cut.
  await expect.poll(() => requests).toBe(2);

  await switchOver(a);
  const { http, net } = a.platform;
  // Four ways out: the program's requests, the machine's own, looking up a name, and the relay.
  const tries = [a.program.http.send(request), http.send(request), net.lookUp("localhost"), a.app.relay.me()];
  const outcomes = [...(await Promise.allSettled(tries)), ...(await underWay)];
  expect(outcomes.filter(({ status }) => status === "fulfilled")).toEqual([]);
  openLink(inviteUri({ accountId: invited }));
  // The reminder is due after five minutes, so it falls within these ten and has to stay off the
  // screen.
  await a.clock.skip(minutes(10));
  expect([requests, a.screen.texts, a.app.contacts.hasContact(invited)]).toEqual([2, [], false]);

  // What waited is made up for: the overdue reminder appears with its name, and the link adds its
  // contact.
  await switchOver(a);
  expect(a.screen.texts.join()).toContain("Bea");
  expect(a.app.contacts.hasContact(invited)).toBe(true);
});
