import { foundByName } from "#features/people/contacts/found-by-name.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { useRead } from "#ui/use-read.ts";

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

const none: Answers = { query: "", rows: new Map() };

/** The notebooks that match a search. Counts and hits come from the history, since only the latest entries are loaded. */
export function useNotebooks(search = ""): { rows: NotebookRow[]; total: number; isSearching: boolean } {
  const app = useAppState();
  const query = search.trim().toLowerCase();
  const notebooks = useApp(({ reruv }) => reruv.focusConversations);
  const revisions = useApp(() => notebooks.map(({ rev }) => rev).join());
  const named = foundByName(notebooks, query, ({ contact }) => ({
    name: app.contacts.contactDisplay(contact),
    waits: false,
  }));

  // biome-ignore lint/correctness/useExhaustiveDependencies: asks again whenever a notebook has changed
  const { value: answers = none } = useRead(
    async (unwanted): Promise<Answers> => {
      const rows = new Map<Conversation, Omit<NotebookRow, "notebook">>();
      for (const notebook of notebooks) {
        if (unwanted.aborted) break;
        rows.set(notebook, {
          count: await app.reruv.focusMessageCount(notebook),
          hit: named.includes(notebook) ? undefined : await app.reruv.findEntry(notebook, query),
        });
      }
      return { query, rows };
    },
    [app, notebooks, query, revisions],
  );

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
