/*
 * Passes the account's people and groups between the user's own devices over linking signals. A
 * refresh of the devices leads to maybeAskRoster, which asks up to three siblings. A sibling's
 * answerRoster sends back its groups and then its people in numbered pages, and takeRosterGroups
 * and takeRoster merge these here. The saved rosterAsked progress outlives a run and decides
 * whether to ask for everything, for groups alone or for nothing, while two flags in memory limit
 * each run to one question and one repeat.
 */
import { Family } from "#core/family.ts";
import { blockedWholly } from "#features/people/contacts/blocks.ts";
import { noLimit } from "#net/channel/relay-item.ts";
import { isMember } from "#records/group.ts";
import type { Json } from "#records/message.ts";
import type { DeviceSignal } from "../signals/signals.ts";
import { type GroupEntry, pagesOf, partsOf, type RosterEntry, readGroups, readPage } from "./roster-pages.ts";
import { justLinked, type RosterProgress } from "./roster-progress.ts";

/** A new device asks so many of the others, since some may be off. */
const mostAsked = 3;
/** What was asked, or the answer, may get lost. Then it asks once more. */
const patience = 30_000;

/** Gives a new device the people and groups that the account's other devices know. */
export class Roster extends Family {
  /**
   * Set by #ask and cleared by its timer. The repeat starts no timer, so after it this stays true
   * and the run asks no more.
   */
  #askedNow = false;
  /**
   * Set once the first wait is over. It also lets the repeat go out although chats exist by then.
   */
  #askedAgain = false;

  /** After each refresh of the devices. */
  async maybeAskRoster(): Promise<void> {
    const { contacts, conversations, devices, onboarding, secureStore, storeBoot } = this.app;
    // Before the chats are there, every device looks like a new one.
    if (this.#askedNow || !onboarding.onboarded || !storeBoot.isOpen) return;
    // The others hear nobody of whom the relay doesn't know yet.
    if (!devices.deviceRecordKnown) return;
    // Reading takes a turn, so a second call may ask meanwhile. That is why #askedNow is looked at
    // again below.
    const progress = (await secureStore.rosterAsked.read()) as RosterProgress | undefined;
    const siblings = devices.siblingDevices().slice(0, mostAsked);
    // Without siblings nothing is saved, so a later refresh tries again.
    if (siblings.length === 0 || this.#askedNow) return;
    // People have come, but no page of groups has been noted: takeRoster writes "answered" only
    // over an empty or just linked state.
    if (progress === "answered") {
      // With g set to 1, answerRoster stops after the groups and doesn't send the people a second
      // time.
      this.#ask(siblings, { op: "roster_ask", g: 1 });
      // Later calls find this value and return, so the question for groups alone isn't repeated,
      // even in another run.
      await secureStore.rosterAsked.save("groups_asked" satisfies RosterProgress);
    } else if (progress === justLinked) this.#ask(siblings, { op: "roster_ask" });
    else if (progress !== undefined) return;
    // A chat that has begun since the first question doesn't say that anybody has answered.
    else if (!this.#askedAgain && conversations.all.some((chat) => contacts.isPickable(chat)))
      await secureStore.rosterAsked.save("has_chats" satisfies RosterProgress);
    else this.#ask(siblings, { op: "roster_ask" });
  }

  #ask(siblings: readonly { device_id: string }[], body: Json): void {
    const { clock, linking, log } = this.app;
    // Set before anything is sent, and with no await since the last check, so two calls can't both
    // get here.
    this.#askedNow = true;
    // Only the first question gets a timer. When it fires, maybeAskRoster reads the progress anew,
    // so an answer that came in time leads to no full repeat.
    if (!this.#askedAgain)
      clock.after(patience, () => {
        this.#askedNow = false;
        this.#askedAgain = true;
        this.app.aside("roster_fail", this.maybeAskRoster());
      });
    // Not awaited, so one slow sibling doesn't hold up the others.
    for (const { device_id } of siblings) void linking.signals.sendXf(device_id, body, { late: noLimit });
    log("device", "roster_ask", { n: siblings.length, ...("g" in body && { groups_only: true }) });
  }

  /** Tells one device of the user all that this one knows. */
  async answerRoster({ device, body }: DeviceSignal): Promise<void> {
    const { linking, log, storeBoot } = this.app;
    if (!storeBoot.isOpen) return;
    const groups = this.rosterGroupsOut();
    const parts = partsOf(groups);
    // Groups go before people, so that the asker can note "answered_groups" first and takeRoster
    // then leaves that in place. Three parts go out as i 0, 1 and 2, each with of 3.
    for (const [i, list] of parts.entries())
      await linking.signals.sendXf(
        device,
        { op: "roster_groups", i, of: parts.length, list },
        { late: noLimit },
      );
    log("device", "roster_groups_out", { n: groups.length, parts: parts.length });
    if (body.g === 1) return;
    const entries = this.rosterOut();
    const pages = pagesOf(entries);
    for (const [i, list] of pages.entries())
      await linking.signals.sendXf(device, { op: "roster", i, of: pages.length, list }, { late: noLimit });
    log("device", "roster_out", { n: entries.length });
  }

  /** Whom the user hasn't answered yet stays a stranger on the other device as well, so they aren't told of. */
  rosterOut(): RosterEntry[] {
    const { blocks, contacts, conversations, handles, relayAccountId, requests, rows } = this.app;
    return conversations.all.flatMap((chat) => {
      const { accountId: a = "", id, nickname } = chat.contact;
      const caps = rows.peerCaps.get(a);
      // An empty array drops the chat from the flatMap. The account itself is left out too, as the
      // other device has the same one.
      if (!contacts.isPickable(chat) || a === relayAccountId || requests.isRequest(a)) return [];
      return {
        a,
        h: handles.peerHandles.get(a),
        n: contacts.renamedContacts.has(id) ? nickname : undefined,
        b: blocks.isBlocked(a) || undefined,
        c: caps && [...caps],
      };
    });
  }

  rosterGroupsOut(): GroupEntry[] {
    const { conversations, groups, relayAccountId } = this.app;
    return conversations.all.flatMap(({ group }) => {
      // Only groups past epoch 0 that go on and still count this account as a member are told of.
      if (!group || group.epoch === 0 || group.ended || !isMember(group, relayAccountId)) return [];
      const { e, meta, sig } = groups.states.forOwnDevice(group);
      return {
        g: group.id,
        e,
        meta,
        sig,
        w: groups.isWelcome(group) || undefined,
        v: group.echo?.v,
        j: group.joined,
      };
    });
  }

  async takeRoster({ body }: DeviceSignal): Promise<void> {
    const { contacts, conversations, log, relayAccountId, secureStore, storeBoot } = this.app;
    const entries = readPage(body);
    // An unreadable page, or a closed store, leaves the progress as it was, so the question stays
    // open.
    if (!entries || !storeBoot.isOpen) return;
    let added = 0;
    for (const entry of entries) {
      if (entry.a === relayAccountId || contacts.isOfficial(entry.a)) continue;
      // Counted before #takeEntry, which gets a chat for the account and would make each one look
      // known.
      if (!conversations.byAccount(entry.a)) added++;
      await this.#takeEntry(entry);
    }
    const progress = await secureStore.rosterAsked.read();
    // Any other progress stays. Setting "answered_groups" back to "answered" would make
    // maybeAskRoster ask for the groups again.
    if (progress === undefined || progress === justLinked)
      await secureStore.rosterAsked.save("answered" satisfies RosterProgress);
    log("device", "roster_in", { n: (body.list as unknown[]).length, added, i: Number(body.i) || 0 });
    this.app.changed();
  }

  async #takeEntry({ a, b, c, h, n }: RosterEntry): Promise<void> {
    const { blocks, contacts, handles, incoming, profile, requests, sealing } = this.app;
    if (c) sealing.saidElsewhere(a, c);
    const chat = incoming.connectedConversationFor(a);
    profile.toldElsewhere(a);
    handles.learnHandle(a, h);
    // A name that the user gave on this device wins over the one from the sibling.
    if (n !== undefined && !contacts.renamedContacts.has(chat.contact.id))
      await contacts.renameContact(chat, n);
    // Blocks are only added here: an entry without b doesn't lift one that this device has.
    if (b && !blocks.isBlocked(a)) await blocks.follow(a, { parts: blockedWholly, earlier: [] });
    // What they wrote may have come first, and made them a stranger here.
    else if (!b) requests.letIn(chat);
  }

  async takeRosterGroups({ body }: DeviceSignal): Promise<void> {
    const { groups, log, relayAccountId: me, rows, secureStore, storeBoot } = this.app;
    const entries = readGroups(body);
    if (!entries || !me || !storeBoot.isOpen) return;
    let added = 0;
    for (const { e, g: id, j: joined, meta, sig, v: via, w } of entries) {
      if (w) groups.welcome.admit(id);
      // Looked up before the adoption, since afterwards a new group can't be told from an old one.
      const isKnown = groups.groupConvo(id) !== undefined;
      if (via !== undefined && !isKnown) rows.varoVias.set(id, { via });
      await groups.adoption.adoptGroupMeta(me, { id, e }, { meta, sig, relayAt: undefined });
      await groups.known.noteJoined(id, joined);
      // Counts a group only if it was absent before and the adoption really brought it.
      if (!isKnown && groups.groupConvo(id)) added++;
    }
    // Unlike in takeRoster, this replaces whatever was saved, since with the groups there is
    // nothing left to ask for.
    await secureStore.rosterAsked.save("answered_groups" satisfies RosterProgress);
    log("device", "roster_groups_in", {
      n: (body.list as unknown[]).length,
      added,
      i: Number(body.i) || 0,
    });
    this.app.changed();
  }
}
