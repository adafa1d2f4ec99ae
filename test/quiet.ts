/*
 * Sets up and triggers the switch to a quiet session, and fills an account with recognisable
 * traces that such a session must not show. The chats to keep visible and the contact to tell are
 * set before the switch, which then runs while the phone's clock is moved on. The traces have to
 * be planted while the full account is still open, since planting goes through the app's own
 * features and stores. What comes back from planting is a list of strings, for a caller to look
 * for once the switch is over.
 */
import type { AppState } from "#app/app-state.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Phone } from "./phone.ts";

/** Sets the quiet switch up with these chats, and this person to tell. */
export async function armQuietSwitch(
  { app }: Phone,
  shown: Conversation[],
  told?: Conversation,
): Promise<void> {
  await app.onboarding.markTourSeen();
  // Adds to what is visible and hides nothing, so a chat that an earlier call made visible isn't
  // taken back by leaving it out here.
  for (const { contact } of shown) await app.quiet.setDuressVisible(contact.id, true);
  // The call is made even when nobody is to be told, with an empty id in place of a contact's.
  await app.quiet.setDuressContact(told?.contact.id ?? "");
}

/** Switches, on whatever screen, and gives the alert its time. */
export async function switchOver(phone: Phone): Promise<void> {
  // Not awaited yet: whatever in the switch waits on the phone's clock can go on once the skip
  // below moves it. Awaiting here first could hang.
  const switched = phone.app.quiet.switchDuress();
  await phone.clock.skip(5000);
  // Brings up a failure of the switch itself, which would otherwise be an unhandled rejection.
  await switched;
  await phone.clock.settle();
}

/**
 * Plants the word "Marker" in every kind of thing that an account keeps, around its chat with this account, which the quiet
 * session must not show. Gives all that must not be found there. **A feature that keeps something adds its marker here.**
 *
 * It also runs in a window, so it may use nothing but what it is given.
 */
export async function plantMarkers(app: AppState, account: string): Promise<string[]> {
  // Everything comes out of `app`, because this file's imports are types and are gone at run time.
  // A helper or constant at the top of the file would not exist in the window.
  const { clock, program, secureStore } = app;
  // Has to come first, as the lookup below needs the chat, and nearly all that follows hangs on
  // it.
  await app.contacts.addContact("Marker name", "", account);
  const chat = app.conversations.byAccount(account);
  if (!chat) throw new Error("there is no such chat");
  // One day of milliseconds, counted from the app's clock and not the machine's, so that what is
  // planned stays ahead even when a test has moved the clock.
  const tomorrow = clock.now() + 86_400_000;

  await app.outgoing.sendMessage(chat, "Marker text");
  // Runs before the file is sent, so that message isn't among those pinned.
  for (const message of chat.messages) await app.messagePins.togglePin(chat, message);
  await app.media.sending.sendFile(chat, new Uint8Array(100), "application/pdf", "Marker file.pdf");
  await app.scheduled.scheduleSend(chat, "Marker for later", tomorrow);
  await app.pings.addPing(chat, chat.messages[0], { name: "Marker ping", action: "", at: tomorrow });
  const notebook = await app.reruv.createFocus("Marker notebook");
  // Goes over the messages again, by now with whatever the file added to the chat.
  for (const message of chat.messages) await app.reruv.addToFocus(notebook?.contact.id ?? "", chat, message);
  await app.chatSettings.toggleStar(chat);
  await app.chatSettings.toggleMute(chat);
  await app.chatSettings.setSaveToGalleryFor(account, true);
  await app.disappearing.setDisappearing(chat, 604_800);
  await app.protection.setProtectByHand(chat, true);
  app.contacts.setVerified(account, true);
  app.contacts.setContactRingtone(account, "Marker tune");
  app.handles.learnStatus(account, "Marker status");
  await app.handles.setMyStatus("Marker earlier status");
  // Replaces the status set just before, so that the marker is left in what is kept of earlier
  // ones, not in the current one.
  await app.handles.setMyStatus("At work");
  await app.circles.assignCircle(chat, (await app.circles.createCircle("Marker circle"))?.id);
  // The poll further down needs a group, and finds this one unless the account had another before
  // it.
  await app.groups.admin.createGroup("Marker group", [account]);
  await app.messageStore.insertCallLog({
    peer: account,
    video: false,
    incoming: true,
    connected: false,
    reason: "Marker",
    ts: 1,
    duration: 0,
  });
  const plan = { name: "Marker VidovAr", agenda: "", repeat: "none", video: false } as const;
  const refusal = await app.calls.vidovArs.scheduleCall({ ...plan, at: tomorrow }, [chat]);
  // A refusal comes back as text and isn't thrown. Without this, a call that was never planned
  // would pass for one that is well hidden.
  if (refusal) throw new Error(refusal);
  await app.calls.notes.addCallNote({ title: "Marker call note", body: "" });
  app.rows.varoVias.set("Marker Varo", { via: "Marker group" });
  app.rows.provenVoices.set("Marker key", { profile: "Marker profile", until: 1 });
  app.rows.callAttachments.set("Marker call", [
    { id: "1", convo: chat.contact.id, name: "Marker attachment", kind: "file", mine: true, ts: 1 },
  ]);
  app.rows.transcripts.set("Marker transcript", {});
  const recording = { key: "Marker", ts: 1, ms: 1, video: false, noExport: false, peer: account };
  await app.calls.recordings.add("Marker.m4a", { ...recording, label: "Marker recording" });
  app.rows.peerCallerTunes.set(account, "Marker caller tune");
  app.rows.peerAvatars.set(
    account,
    await app.storage.sealAndWrite("profile", "Marker.enc", new Uint8Array(9)),
  );
  app.rows.peerFaceCards.set(account, { path: "Marker face" });
  await app.settings.set("emojiRecents", ["Marker"]);
  await app.avatars.notePictureView(account);
  app.presence.onPresCtl(account, { on: false, at: clock.now(), ls: true }, clock.now());
  await app.securityAlerts.raise([
    { id: 999, kind: "device_added", at: clock.now(), detail: { label: "Marker device" } },
  ]);
  await app.cards.payments.sendPayRequest(chat, "Marker note", "Marker@bank", 1);
  // The latitude is also in the list given back, since a place holds no "Marker" to search for. A
  // longitude of 1 would turn up in too many other things.
  await app.cards.locations.sendLocation(chat, undefined, { lat: 12.345678, lon: 1 });
  const group = app.conversations.all.find((one) => one.group);
  if (!group || !(await app.cards.polls.createGroupPoll(group, "Marker poll", ["Marker yes", "Marker no"])))
    throw new Error("there is no poll");
  // The pack's id is in small letters, which a search for "Marker" that minds case would miss, so
  // it is listed by itself below.
  const reaction = { packId: "marker_pack", templateId: "wave", identity: "velmu" };
  if (!(await app.faces.expressions.sendExpression(chat, reaction))) throw new Error("there is no reaction");
  await secureStore.stickerPacks.save('{"marker_pack":{"n":"Marker stickers","files":[]}}');
  const official = app.conversations.byAccount(program.build.official.accountId);
  // Skipped without an error where the account has no chat with the official one, unlike the group
  // and the poll, which must be there.
  if (official) await app.outgoing.sendMessage(official, "Marker question");
  await app.flashes.posting.postTextStory("Marker Vazad");
  app.home.drafts.set(chat.contact.id, { text: "Marker half-written" });
  app.zidure.front.unposted.write("flash", { words: "Marker unposted" });
  const ticket = { title: "Marker ticket", body: "", category: "issue", attach: false };
  app.help.posts.keepTicket(ticket);
  app.rows.storyPostings.set("Marker posting", { left: ["Marker reader"], to: 0 });
  await app.flashes.responses.handleIncomingStory(account, { id: "1", kind: "text", text: "Marker Vazad" });
  await app.flashes.audience.setFlashAudience({ on: true, mode: "hideOnly", picks: ["Marker pick"] });
  await app.sharing.waiting.keep([{ text: "Marker handed over" }]);
  // The list below has this number as 4155550123, without +1, so it matches with the country code
  // in front or without it.
  const card = new TextEncoder().encode("BEGIN:VCARD\nFN:Marker card\nTEL:+14155550123\nEND:VCARD\n");
  // The size is that of the encoded bytes, the same ones that `read` hands over.
  await app.discovery.book.take({ size: card.length, read: async () => card });
  await secureStore.saveDiscNumbers(["Marker number"]);
  await secureStore.passkeyCred.save("Marker passkey");
  await app.website.keepWebKey("Marker web key");
  const piece = { fp: "Marker piece", t: 2, n: 3, i: 1, d: "AQE=", set: 0, again: false };
  await app.recovery.pieces.holdShare(account, chat, piece);
  await app.blocks.setBlocked("Marker-blocked", true);
  await program.accountSlots.remember({ slot: "amarker", handle: "MarkerAccount" });
  await app.backups.places.addBackupPlace("folder", { path: "/Marker folder" });
  app.zidure.v4.finishOnboarding("private", ["Marker topic"]);
  app.zidure.v4.markSeen("Marker echo", "Marker post");
  await app.zidure.inbox.blockEchoKey("Marker key", "Marker blocked");
  await app.zidure.v4.merge({
    drafts: [{ id: "Marker", text: "Marker public draft" }],
    flashbacks: [{ id: "Marker", body: "Marker Flashback" }],
    flash_seen: { "Marker Vazad": clock.now() },
    communities: [{ id: "Marker community", info: { title: "Marker community" } }],
    wallet: "Marker wallet",
    loose: [{ d: 1, m: "Marker coin", s: "" }],
  });
  const { inboxDocument, met } = app.zidure;
  const asked = {
    id: "r1",
    kind: "mark",
    pub: "Marker asker",
    note: "Marker request",
    invite: "Marker invite",
  };
  const asks = { voice: "Marker asked", handle: "marker", at: tomorrow, token: "Marker token" };
  // The two lists come after the spread and so take the place of those that were there, while the
  // document's other parts go back in as they were.
  inboxDocument.take({ ...inboxDocument.toJson(), in: [asked], sent: [asks] }, { replace: true });
  // `take` isn't awaited, so this waits for the saving before anything else is planted.
  await inboxDocument.saved();
  met.markFromEchoes(account, "Marker met");
  const { collections, feeds, notifications, search } = app.zidure;
  await notifications.deleteNotes(new Set(["Marker notification"]));
  const collection = collections.newFocus("Marker collection");
  collections.toggleInFocus(collection?.id ?? "", "Marker/post", { body: "Marker public post" });
  search.rememberSearch("Marker search");
  feeds.toggleFrequency("marker_tag");
  const advertised = app.zidure.broadcasts.broadcastOf({
    id: "post",
    echo: { id: "marker", handle: "marker" },
    broadcast: { id: "Marker-broadcast", by: "Shop", until: 9_999_999_999, kind: "tag", ctx: "bread" },
  });
  // Stops here if the made-up post doesn't count as advertised, since there would be nothing to
  // dampen.
  if (!advertised) throw new Error("nothing is advertised");
  await app.zidure.broadcasts.dampenBroadcast(advertised);
  await app.linking.sync.startLinkedSync("marker", "Marker laptop");
  await secureStore.linkSession.save("Marker link session");
  await secureStore.accountsToldOf.save(["Marker account"]);
  await secureStore.rotationPending.save('{"mnemonic":"Marker new words","verifier":"Marker"}');
  await secureStore.rotationKeysOwed.save('{"from":"Marker former keys"}');
  const organisation = { id: "Marker", name: "Marker organisation", sector: "ngo", role: "admin", dk: "AQE" };
  await secureStore.org("org").save(JSON.stringify(organisation));
  const ask = { op: "pull", sid: "Marker sid", label: "Marker other device" };
  // The operation and session id go in twice, beside the body and within it, both from the same
  // object so that they agree.
  app.linking.transfer.handleTransfer({ device: "Marker device", op: ask.op, sid: ask.sid, body: ask });
  app.log("ui", "Marker_event");

  const secrets = [secureStore.mnemonic, secureStore.token, secureStore.deviceSeed, secureStore.rowsKey];
  // The account's real secrets join the list as they are stored. One that is missing adds nothing:
  // with three of four present, three strings are added, and no empty entry that a search would
  // trip over.
  const kept = await Promise.all(secrets.map((secret) => secret.read()));
  return [
    "Marker",
    "12.345678",
    "4155550123",
    "marker_pack",
    "marker_tag",
    account,
    chat.contact.id,
    ...kept.flatMap((secret) => secret ?? []),
  ];
}
