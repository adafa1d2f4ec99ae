import { useMemo, useState } from "react";
import { searchable } from "#core/searchable.ts";
import type { DataItem } from "#records/cards/data-item.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { type DataGroup, groupsOf, type HubSort } from "./grouping.ts";
import { type DataPickRequest, type Section, sift } from "./sections.ts";

export type HubDirection = "all" | "sent" | "received";

/** What the user has chosen. None of it is stored. */
interface Choices {
  readonly section: Section;
  /** The pings are shown in place of that section. */
  readonly showsPings: boolean;
  readonly query: string;
  readonly view: "grid" | "list";
  readonly direction: HubDirection;
  readonly sort: HubSort;
}

/** What the Data tab or a picker shows at this moment, and how that is changed. */
export interface DataHubController extends Choices {
  /** The id of the only chat that is shown. */
  readonly scope: string | undefined;
  /** Of each section, after scope and search. */
  readonly lists: Record<Section, readonly DataItem[]>;
  /** The entries of this section that pass the filter of directions. */
  readonly visible: readonly DataItem[];
  readonly groups: readonly DataGroup[];
  /** By their keys, in the order of their picking. */
  readonly picked: ReadonlyMap<string, DataItem>;
  /** A tap picks an item, and doesn't open it. */
  readonly selecting: boolean;
  choose(choices: Partial<Choices>): void;
  setPicked(items: readonly DataItem[], on: boolean): void;
  clear(): void;
}

const nothing: DataHubController["picked"] = new Map();

export function useDataHub(request?: DataPickRequest): DataHubController {
  const { contacts, conversations, media } = useAppState();
  const [choices, setChoices] = useState<Choices>({
    section: request?.initial ?? "media",
    showsPings: false,
    query: "",
    view: "grid",
    direction: "all",
    sort: "date",
  });
  // Inside an object, the list is compared as a whole and not item by item.
  const { all, scope } = useApp(() => ({
    all: media.data.items,
    scope: request ? undefined : conversations.byId(media.lists.dataScope ?? "")?.contact.id,
  }));
  const { direction, section } = choices;
  const query = choices.query.trim().toLowerCase();
  const sort = scope !== undefined && choices.sort === "handle" ? "date" : choices.sort;

  const lists = useMemo(() => {
    const name = searchable(query);
    const named = conversations.all
      .filter(({ contact }) => name && searchable(contacts.contactDisplay(contact)).includes(name))
      .map(({ contact }) => contact.id);
    return sift(all, { named: new Set(named), query, request, scope });
  }, [all, contacts, conversations, query, request, scope]);
  const visible = useMemo(() => going(lists[section], direction), [direction, lists, section]);
  const groups = useMemo(() => groupsOf(visible, sort), [sort, visible]);
  // A picker keeps its selection from one section to the next.
  const selection = useSelection(all, request ? "" : `${section} ${choices.showsPings} ${scope}`);

  return {
    ...choices,
    ...selection,
    groups,
    lists,
    scope,
    sort,
    visible,
    selecting: request !== undefined || selection.picked.size > 0,
    choose: (changes) => setChoices((last) => ({ ...last, ...changes })),
  };
}

export function going(items: readonly DataItem[], direction: HubDirection): readonly DataItem[] {
  return direction === "all" ? items : items.filter(({ mine }) => mine === (direction === "sent"));
}

/** The picked items. They are emptied whenever `place` changes, and lose what is no longer among `all`. */
function useSelection(all: readonly DataItem[], place: string) {
  const [{ chosen, where }, set] = useState({ chosen: nothing, where: place });
  if (where !== place) set({ chosen: nothing, where: place });
  const picked = useMemo(() => {
    if (chosen.size === 0) return chosen;
    const left = new Set(all.filter(({ key }) => chosen.has(key)).map(({ key }) => key));
    return left.size === chosen.size ? chosen : new Map([...chosen].filter(([key]) => left.has(key)));
  }, [all, chosen]);
  return {
    picked,
    clear: () => set((last) => ({ ...last, chosen: nothing })),
    setPicked: (items: readonly DataItem[], on: boolean) =>
      set((last) => {
        const next = new Map(last.chosen);
        for (const item of items) {
          if (on) next.set(item.key, item);
          else next.delete(item.key);
        }
        return { ...last, chosen: next };
      }),
  };
}
