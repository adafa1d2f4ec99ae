/*
 * Lets the user tick which chats belong to one circle and writes the whole choice in one go. The
 * eligible chats come from app state, sorted by display name, and the search text narrows them to
 * the rows on view. Ticks live in a local set of contact ids, which row taps and the search
 * field's first-match pick replace with a fresh copy. Saving hands that set to the circles store
 * and then closes the page.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import type { Conversation } from "#records/conversation.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp } from "#ui/app-scope.tsx";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { GradientButton } from "#ui/elements/buttons/buttons.tsx";
import { ChoiceSearch } from "#ui/elements/choosers/choice-search.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { TickRow } from "#ui/lists/tick-row.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { foundByName } from "../contacts/found-by-name.ts";
import styles from "./circle-screens.module.css";
import { byLowerCase } from "./circles.ts";

/** Sets all the chats of one circle at once. Nothing changes before "Save". */
export function CircleMembersScreen({ id, close }: { id: string } & PageProps) {
  const { app } = usePlace();
  const name = useApp(({ circles }) => circles.circle(id)?.name);
  // The display name is looked up once per chat, used as the sort key and then dropped, so the
  // comparator does no lookups of its own.
  const candidates = useApp(({ circles, contacts, conversations }) =>
    conversations.chatConversations
      .filter((chat) => circles.circleEligible(chat))
      .map((chat) => ({ chat, name: contacts.contactDisplay(chat.contact) }))
      .sort((a, b) => byLowerCase(a.name, b.name))
      .map(({ chat }) => chat),
  );
  // The initializer runs on the first render only, so later membership changes in the store do not
  // overwrite ticks the user is still editing.
  const [selected, setSelected] = useState<ReadonlySet<string>>(
    () => new Set(app.circles.circleMembers(id, candidates).map(idOf)),
  );
  const [query, setQuery] = useState("");
  // Filtering affects display alone. A ticked chat hidden by the query stays in the selection and
  // is saved with the rest.
  const shown = foundByName(candidates, query, (chat) => ({
    name: app.contacts.contactDisplay(chat.contact),
    waits: app.requests.waits(chat),
  }));
  const [first] = shown;
  const save = useAction(async () => {
    // The page closes after the write has finished; if the write rejects, close is not reached.
    await app.circles.setCircleMembers(id, selected);
    close();
  });

  function toggle(chatId: string): void {
    // React compares state by identity, so changing the existing set in place would not redraw the
    // rows.
    const next = new Set(selected);
    // delete returns false when the id was absent, which is the cue to add it: from {a, b},
    // toggling b gives {a}, while toggling c gives {a, b, c}.
    if (!next.delete(chatId)) next.add(chatId);
    setSelected(next);
  }

  // This early return must stay below the hooks above, because React needs the same hooks in the
  // same order on each render.
  if (name === undefined)
    return (
      <PageScaffold column="lists" appBar={<VelmuraAppBar title="Circles" />}>
        <Text as="p" className={styles.empty}>
          This circle no longer exists.
        </Text>
      </PageScaffold>
    );

  // Picking the first match only adds, so repeating it never unticks a chat, and with no match
  // there is nothing to pick. The count covers hidden ticks too.
  const search = (
    <div className={styles.search}>
      <ChoiceSearch
        hint="Search :Handles and groups"
        value={query}
        onChange={setQuery}
        picked={selected}
        pickFirst={first && (() => setSelected(new Set(selected).add(idOf(first))))}
      />
      <Text as="p" role="status" {...worded(["{0} selected", selected.size])} />
    </div>
  );
  const button = (
    <footer className={styles.bottom}>
      <GradientButton label="Save" icon="check" busy={save.busy} onTap={save.run} />
    </footer>
  );
  return (
    <PageScaffold
      column="lists"
      appBar={<VelmuraAppBar title={["{0} :Handles", name]} bottom={search} />}
      bottomBar={button}
    >
      {candidates.length === 0 && (
        <Text as="p" className={styles.empty}>
          Add a :Handle or make a group first — then put them in circles here.
        </Text>
      )}
      {shown.length > 0 && (
        <RowsInSight name="Chats" items={shown} keyOf={idOf} dividerIndent={72}>
          {(chat, tabIndex) => (
            <MemberRow
              chat={chat}
              tabIndex={tabIndex}
              circleId={id}
              ticked={selected.has(idOf(chat))}
              onToggle={() => toggle(idOf(chat))}
            />
          )}
        </RowsInSight>
      )}
    </PageScaffold>
  );
}

interface MemberRowProps {
  chat: Conversation;
  circleId: string;
  ticked: boolean;
  tabIndex: number;
  onToggle: () => void;
}

function MemberRow({ chat, circleId, ...row }: MemberRowProps) {
  // A chat in no circle, or already in this one, gets no note. For a chat in Fam, the row reads
  // "In Fam" while unticked and "Moves here from Fam" once ticked, before anything is saved.
  const { name, elsewhere } = useApp(({ circles, contacts }) => {
    const circle = circles.circleForContact(idOf(chat));
    return {
      name: contacts.contactDisplay(chat.contact),
      elsewhere: circle?.id === circleId ? undefined : circle?.name,
    };
  });
  return (
    <TickRow
      {...row}
      leading={<Avatar of={chat} size={42} />}
      name={name}
      note={elsewhere === undefined ? undefined : [row.ticked ? "Moves here from {0}" : "In {0}", elsewhere]}
    />
  );
}

/**
 * Ticks, row keys and circle lookups all use the contact's id, so they must keep sharing this
 * function to match.
 */
function idOf({ contact }: Conversation): string {
  return contact.id;
}
