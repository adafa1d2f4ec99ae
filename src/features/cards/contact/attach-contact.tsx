/*
 * Offers the user's contacts in a sheet and sends a contact card into the open chat for each one
 * chosen. The sending half works out who may be offered, waits for the sheet and then sends one
 * card after another. The sheet keeps the search and the choice apart, and hands the choice back
 * when its button is pressed.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import type { Visit } from "#features/chat/visit.ts";
import { foundByName } from "#features/people/contacts/found-by-name.ts";
import { displayHandle } from "#features/people/handles/display-handle.ts";
import type { Contact } from "#records/conversation.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { ChoiceSearch } from "#ui/elements/choosers/choice-search.tsx";
import { verbatim, type Words } from "#ui/language/lang.ts";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { TickRow } from "#ui/lists/tick-row.tsx";
import type { Place } from "#ui/over/place.ts";
import { SheetTitleBar, showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./attach-contact.module.css";

interface Candidates {
  people: readonly Contact[];
}

/** Lets the user choose people, and sends a card for each. */
export async function attachContact(here: Place, visit: Visit): Promise<void> {
  const { app, conversation, draft, list } = visit;
  // Neither the user nor the person this chat is with is offered. The check goes by account, and
  // isPickable decides about the rest.
  const present = [app.relayAccountId, conversation.contact.accountId];
  const people = app.conversations.all
    .filter((chat) => app.contacts.isPickable(chat) && !present.includes(chat.contact.accountId))
    .map(({ contact }) => contact);
  if (people.length === 0) return visit.snack("No other connected :Handles to share yet.");
  const chosen = await showVelmuraModal<Candidates, readonly Contact[]>(here, ContactPicker, { people });
  // Nothing is chosen when the sheet is closed without its button. The visit may also have ended
  // while the sheet was open, and then nothing is sent.
  if (!chosen || visit.isOver) return;
  // Each card is awaited before the next begins, so they are sent in the order of the list. The
  // reply is asked for anew at every card.
  for (const contact of chosen) {
    const label = app.contacts.contactCardLabel(contact);
    await draft.oneShot.spendReply((reply) =>
      app.cards.sendContactShare(conversation, contact.accountId ?? "", label, { reply }),
    );
  }
  list.scrollToBottom();
}

function ContactPicker({ people, close }: Candidates & PageProps<readonly Contact[]>) {
  const { contacts, requests } = useAppState();
  // Holds the very objects from people, which are compared by identity further down. A copy of a
  // contact would count as somebody else.
  const [chosen, setChosen] = useState<readonly Contact[]>([]);
  const [search, setSearch] = useState("");
  const shown = foundByName(people, search, (contact) => ({
    name: contacts.contactDisplay(contact),
    handle: contact.handle,
    waits: requests.isRequest(contact.accountId),
  }));
  // What picking from the search field acts on, and undefined when nothing matches. That way only
  // adds: somebody already ticked stays ticked.
  const [first] = shown;
  // Keeps those whose tick differs from being the one pressed, which flips that one and leaves the
  // others. With people A, B, C and C chosen, pressing A gives A and C; pressing C then leaves A.
  // It filters people and not the rows shown, so a search drops no tick, and the result has the
  // order of the list, not of the presses.
  const toggle = (contact: Contact) =>
    setChosen(people.filter((one) => chosen.includes(one) !== (one === contact)));
  return (
    <div className={styles.sheet}>
      <SheetTitleBar
        title={
          <span className={styles.title}>
            <GradientIcon name="personAdd" size={20} />
            <Text as="h2">Share :Handles</Text>
          </span>
        }
      />
      <Text as="p" className={styles.note}>
        Sends their handle and Velmura ID — nothing else exists to send.
      </Text>
      <div className={styles.part}>
        <ChoiceSearch
          hint="Search :Handles"
          value={search}
          onChange={setSearch}
          picked={chosen}
          pickFirst={first && (() => chosen.includes(first) || toggle(first))}
        />
      </div>
      <div className={styles.people} data-scrolls>
        <RowsInSight name="Contacts" items={shown} keyOf={({ id }) => id}>
          {(contact, tabIndex) => (
            <TickRow
              leading={<Avatar of={contact.accountId} size={40} />}
              name={contacts.contactDisplay(contact)}
              note={verbatim(displayHandle(contact.handle))}
              ticked={chosen.includes(contact)}
              tabIndex={tabIndex}
              onToggle={() => toggle(contact)}
            />
          )}
        </RowsInSight>
      </div>
      <div className={styles.part}>
        <VelmuraButtonBar fullWidth>
          <VelmuraButton
            label={shareLabel(chosen.length)}
            onPressed={chosen.length > 0 ? () => close(chosen) : undefined}
          />
        </VelmuraButtonBar>
      </div>
    </div>
  );
}

/**
 * With 0 the button is disabled and bare. From 2 on the count is passed beside the sentence, as in
 * "Share {0} :Handles" with 3, so that a translation can place it where its grammar wants.
 */
function shareLabel(count: number): Words {
  if (count === 0) return "Share";
  return count === 1 ? "Share 1 :Handle" : ["Share {0} :Handles", count];
}
