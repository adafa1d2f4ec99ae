import { Family } from "#core/family.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import type { HandedFile } from "#platform/platform.ts";
import { isValidAccountId } from "#records/cards/contact-card.ts";
import { diskIsFull } from "#ui/attempt.ts";
import { validateHandle } from "../handles/handle-rules.ts";
import { notSaved } from "./contacts.ts";
import {
  contactsFileName,
  decodeContacts,
  encodeContacts,
  type PortableContact,
} from "./contacts-portable.ts";

const atOnce = 50;

/** Carries the user's people to another account or device: names, handles and account ids, and nothing secret. */
export class ContactsFile extends Family {
  /** Blocked people and unanswered strangers are left out, or they would come back as contacts. */
  exportContactsToFile(): HandedFile {
    const { blocks, clock, contacts, conversations, handles, log, requests } = this.app;
    const people = conversations.all.flatMap(({ contact, group }): PortableContact[] => {
      const { accountId: acct, handle, nickname } = contact;
      if (group || !acct || contacts.isOfficial(acct)) return [];
      if (blocks.isBlocked(acct) || requests.isRequest(acct)) return [];
      return [{ name: chosenName(nickname, acct), handle: handles.peerHandles.get(acct) ?? handle, acct }];
    });
    log("contact", "export", { n: people.length });
    const bytes = utf8(encodeContacts(people, clock.now()));
    return { name: contactsFileName, type: "application/json", bytes };
  }

  /** Gives nothing for a text that is no contacts file. Whoever was added before a `problem` stays. */
  async importContactsFromText(
    text: string,
  ): Promise<{ added: number; skipped: number; problem?: string } | undefined> {
    const { log } = this.app;
    const people = decodeContacts(text);
    if (!people) {
      log("contact", "import_fail", { why: "not_a_contacts_file" });
      return undefined;
    }
    let added = 0;
    let skipped = 0;
    let problem: string | undefined;
    // Several at once: one after the other, a few hundred took a minute, and whoever closed the window lost the rest.
    for (let from = 0; from < people.length && !problem; from += atOnce) {
      const outcomes = await Promise.all(people.slice(from, from + atOnce).map((one) => this.#add(one)));
      for (const outcome of outcomes) {
        if (outcome === "added") added++;
        else if (outcome === "skipped") skipped++;
        else problem = outcome;
      }
    }
    const counts = { added, skipped, ...(problem && { problem }) };
    log("contact", "import", counts);
    return counts;
  }

  /** Gives why somebody who could be added wasn't. */
  async #add({ name, handle, acct }: PortableContact): Promise<string> {
    const { blocks, contacts, groups, handles, relayAccountId, storeBoot } = this.app;
    const id = acct.toLowerCase();
    // Behind the lock no chat is listed, so everybody would look new.
    await storeBoot.whenOpen();
    if (!isValidAccountId(id) || id === relayAccountId) return "skipped";
    if (contacts.hasContact(id) || contacts.isOfficial(id) || blocks.isBlocked(id)) return "skipped";
    // A chat that has only a name yet may be somebody else's.
    const known = validateHandle(handle) === undefined ? handle : "";
    const problem = await contacts.addContact(chosenName(name, id), known, id, { byUser: false });
    if (problem === notSaved && !storeBoot.isOpen) return this.#add({ name, handle, acct });
    if (problem === diskIsFull || problem === notSaved) return problem;
    if (problem !== undefined) return "skipped";
    // Whoever is in a group of the user's may have another by now. That of a deleted chat is as old as the chat.
    const isCurrent = groups.isFellow(id) && handles.peerHandles.has(id);
    if (known && !isCurrent) handles.learnHandle(id, known);
    return "added";
  }
}

/** The short id stands in for a name that nobody gave. Taken for a chosen one, it would hide the person's handle. */
function chosenName(name: string, accountId: string): string {
  return name.toLowerCase() === accountId.slice(0, 6) ? "" : name;
}
