/*
 * Opens a sheet in which the user ticks the chats whose pings are to be shown. The rows are made
 * from the pings themselves, grouped by chat, so a chat without pings isn't offered. Ticks stay in
 * the sheet's own state until a button closes it with the resulting set, which the caller receives
 * through the promise.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { byLowerCase } from "#features/people/circles/circles.ts";
import { useAppData, useAppState } from "#ui/app-scope.tsx";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import type { Words } from "#ui/language/lang.ts";
import { TickRow } from "#ui/lists/tick-row.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import { pingGroups } from "./listing.ts";
import styles from "./sheets.module.css";

/** The ids of chats. Empty stands for all. */
type Handles = ReadonlySet<string>;

/**
 * An empty set is a real choice, namely all chats, while undefined is no choice. Callers have to
 * tell the two apart.
 */
export function showPingHandlesPicker(here: Place, chosen: Handles): Promise<Handles | undefined> {
  return showVelmuraSheet<{ chosen: Handles }, Handles>(
    here,
    PingHandlesPicker,
    { chosen },
    { title: "By :Handles" },
  );
}

function PingHandlesPicker({ chosen, close }: { chosen: Handles } & PageProps<Handles>) {
  const { conversations } = useAppState();
  const [ticked, setTicked] = useState(chosen);
  // The counts include pings that are done, as the whole list is grouped here without any filter.
  const rows = useAppData(({ contacts, pings }) =>
    [...pingGroups(pings.pings, "handle")]
      .flatMap(([id, { length: count }]) => {
        const chat = conversations.byId(id);
        // A ping can name a chat that isn't found; the empty array makes `flatMap` leave out its
        // row.
        return chat ? [{ id, count, name: contacts.contactDisplay(chat.contact) }] : [];
      })
      .sort((a, b) => byLowerCase(a.name, b.name)),
  );

  function toggle(id: string): void {
    // A copy, because React skips the redraw when it is given the same set again, and because the
    // first set belongs to the caller.
    const next = new Set(ticked);
    // `delete` tells whether the id was there, so one call both tests and unticks. With a and b
    // ticked, toggling b leaves a; toggling it again finds nothing to delete and adds it.
    if (!next.delete(id)) next.add(id);
    setTicked(next);
  }

  return (
    <div className={styles.detail}>
      <Text as="p" className={styles.hint}>
        Show the Pings set in these chats. None ticked shows every :Handle.
      </Text>
      {rows.length === 0 && (
        <Text as="p" className={styles.hint}>
          No Pings yet.
        </Text>
      )}
      <div className={styles.handles}>
        {rows.map(({ count, id, name }) => (
          <TickRow
            key={id}
            leading={<Avatar of={conversations.byId(id)} size={38} />}
            name={name}
            note={count === 1 ? "1 Ping" : ["{0} Pings", count]}
            ticked={ticked.has(id)}
            tabIndex={0}
            onToggle={() => toggle(id)}
            testId={`ping-handle-${id}`}
          />
        ))}
      </div>
      <div className={styles.buttons}>
        <VelmuraButtonBar>
          <VelmuraButton
            label={showLabel(ticked.size)}
            icon="check"
            onPressed={() => close(ticked)}
            testId="ping-handles-done"
          />
          <VelmuraButton
            label="All :Handles"
            icon="selectAll"
            kind="secondary"
            onPressed={() => close(new Set())}
            testId="ping-handles-all"
          />
        </VelmuraButtonBar>
      </div>
    </div>
  );
}

function showLabel(count: number): Words {
  if (count === 0) return "Show every :Handle";
  return count === 1 ? "Show 1 :Handle" : ["Show {0} :Handles", count];
}
