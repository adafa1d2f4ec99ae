import { useEffect, useState } from "react";
import { foundByName } from "#features/people/contacts/found-by-name.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";

export interface NotebookRow {
  readonly notebook: Conversation;
  /** None until the history has told. */
  readonly count: number | undefined;
  /** The entry for which it is listed, when its name doesn't match. */
  readonly hit: Message | undefined;
}

interface Answers {
  readonly query: string;
  readonly rows: ReadonlyMap<Conversation, Omit<NotebookRow, "notebook">>;
}

/** The notebooks that match a search. Counts and hits come from the history, since only the latest entries are loaded. */
export function useNotebooks(search = ""): { rows: NotebookRow[]; total: number; isSearching: boolean } {
  const app = useAppState();
  const query = search.trim().toLowerCase();
  const notebooks = useApp(({ reruv }) => reruv.focusConversations);
  const revisions = useApp(() => notebooks.map(({ rev }) => rev).join());
  const [answers, setAnswers] = useState<Answers>({ query: "", rows: new Map() });
  const named = foundByName(notebooks, query, ({ contact }) => ({
    name: app.contacts.contactDisplay(contact),
    waits: false,
  }));

  // biome-ignore lint/correctness/useExhaustiveDependencies: asks again whenever a notebook has changed
  useEffect(() => {
    let isCurrent = true;
    async function ask(): Promise<void> {
      const rows = new Map<Conversation, Omit<NotebookRow, "notebook">>();
      for (const notebook of notebooks) {
        const count = await app.reruv.focusMessageCount(notebook);
        if (!isCurrent) return;
        rows.set(notebook, {
          count,
          hit: named.includes(notebook) ? undefined : await app.reruv.findEntry(notebook, query),
        });
      }
      if (isCurrent) setAnswers({ query, rows });
    }
    app.aside("focus_list_fail", ask());
    return () => {
      isCurrent = false;
    };
  }, [app, notebooks, query, revisions]);

  const hits = notebooks.flatMap((notebook): NotebookRow[] => {
    const { count, hit } = answers.rows.get(notebook) ?? {};
    return hit && !named.includes(notebook) ? [{ notebook, count, hit }] : [];
  });
  const rows = named.map((notebook): NotebookRow => {
    const count = answers.rows.get(notebook)?.count;
    return { notebook, count, hit: undefined };
  });
  return { rows: [...rows, ...hits], total: notebooks.length, isSearching: answers.query !== query };
}
