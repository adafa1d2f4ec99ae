/*
 * Searches one chat's history for a typed text and hands what was found to the visit's hits, which
 * mark it in the list. The sheet closes with the messages only when there are some; a blank query
 * or an empty result leaves it open with a note. At most one search counts at a time: typing or
 * closing the sheet aborts the running one through a shared AbortController. The sheet is also
 * opened from the keyboard by a listener on the window.
 */
import { useEffect, useRef, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { CardNote } from "#ui/elements/cards.tsx";
import { VelmuraCapsule } from "#ui/elements/choosers/capsule.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import type { Place } from "#ui/over/place.ts";
import { SheetCloseButton } from "#ui/over/sheets/corner-close.tsx";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import { useInReach } from "#ui/reach.tsx";
import { VelmuraSearchField } from "#ui/text/search-field.tsx";
import { useAction } from "#ui/use-action.ts";
import type { Visit } from "../visit.ts";
import styles from "./sheets.module.css";

interface SearchSheetProps {
  conversation: Conversation;
}

/** Asks what to look for in the whole history of the chat, and shows what was found in its list. */
export async function showSearchSheet(here: Place, { conversation, hits }: Visit): Promise<void> {
  const found = await showVelmuraModal<SearchSheetProps, Message[]>(here, SearchSheet, { conversation });
  // A sheet closed without a result gives nothing, and hits from an earlier search then stay as
  // they are.
  if (found) await hits.showHits(found);
}

/** Has Ctrl+F search the chat: the browser itself would find only the few messages that are drawn. */
export function useSearchKey(here: Place, visit: Visit): void {
  const inReach = useInReach();
  useEffect(() => {
    // The listener is on the window, so it is attached only while this chat is in reach; otherwise
    // the keys would open a search from behind whatever covers it.
    if (!inReach) return;
    const press = (event: KeyboardEvent) => {
      const { altKey, ctrlKey, key, metaKey, repeat, shiftKey } = event;
      // Ctrl or Cmd will do, but combinations with Alt or Shift are left to others. Lower-casing
      // accepts the "F" that Caps Lock gives.
      if (altKey || shiftKey || !(ctrlKey || metaKey) || key.toLowerCase() !== "f") return;
      // Comes before the check for repeats, so that holding the keys down neither opens a second
      // sheet nor lets the browser's own find through.
      event.preventDefault();
      if (!repeat) attempt(here, () => showSearchSheet(here, visit));
    };
    window.addEventListener("keydown", press);
    return () => window.removeEventListener("keydown", press);
  }, [here, inReach, visit]);
}

function SearchSheet({ conversation, close }: SearchSheetProps & PageProps<Message[]>) {
  const { chatHistory } = useAppState();
  const [query, setQuery] = useState("");
  const [note, setNote] = useState<string>();
  // Kept in a ref because the abort must reach the current search from any later render, and
  // changing it needs no redraw.
  const running = useRef<AbortController>(undefined);
  // Aborts on unmount, so that a late result doesn't try to close a sheet that is already gone.
  useEffect(() => () => running.current?.abort(), []);
  const { busy, run } = useAction(async () => {
    if (!query.trim()) return setNote("Type what to look for first.");
    setNote(undefined);
    const search = new AbortController();
    running.current = search;
    const found = await chatHistory.searchChat(conversation, query.trim(), undefined, search.signal);
    // An aborted search may still come back with messages. They belong to the earlier text, and
    // without this line they would close the sheet under someone still typing.
    if (search.signal.aborted) return;
    if (found.length > 0) close(found);
    else setNote("No matches in this chat.");
  });

  // Each change of the text makes the running search and the last note outdated, so both go.
  function type(text: string): void {
    running.current?.abort();
    setQuery(text);
    setNote(undefined);
  }

  return (
    <div className={styles.search}>
      <div className={styles.top}>
        <h2 aria-label={useLang().tx("Search")}>
          <GradientIcon name="search" size={22} />
        </h2>
        <VelmuraCapsule label="Text" selected onTap={() => setNote(undefined)} testId="search-mode-text" />
        <span className={styles.close}>
          <SheetCloseButton />
        </span>
      </div>
      <VelmuraSearchField
        hint="Search messages and attachment names"
        value={query}
        onChange={type}
        onSubmit={run}
        autofocus
        testId="search-text-field"
      />
      {note && (
        <div role="alert" data-testid="search-note">
          <CardNote text={note} />
        </div>
      )}
      <VelmuraButtonBar fullWidth note="Search is on-device only — the relay never sees it.">
        <VelmuraButton label="Search" busy={busy} onPressed={run} testId="search-go" />
      </VelmuraButtonBar>
    </div>
  );
}
