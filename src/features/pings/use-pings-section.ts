import { useEffect, useState } from "react";
import type { HubSort } from "#features/media/data/grouping.ts";
import type { DataHubController } from "#features/media/data/use-data-hub.ts";
import type { Ping } from "#records/cards/ping.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { type PingSieve, pingsShown } from "./listing.ts";

const highlightLasts = 4000;

/** What the user has chosen. None of it is stored. */
interface Choices extends Pick<PingSieve, "filter" | "handles" | "sort"> {
  readonly grouping: HubSort;
}

/** What the Pings section of the Data tab shows at this moment, and how that is changed. */
export interface PingsSection extends Choices, PingSieve {
  readonly all: readonly Ping[];
  /** How many pings aren't done, whatever is searched for or picked. */
  readonly count: number;
  readonly highlightId: string | undefined;
  choose(choices: Partial<Choices>): void;
}

const usual: Choices = { filter: "upcoming", sort: "soonest", grouping: "date", handles: new Set() };

export function usePingsSection(hub: DataHubController, isShown: boolean): PingsSection {
  const { clock, pings } = useAppState();
  const { all, navToPing } = useApp(() => ({ all: pings.pings, navToPing: pings.navToPing }));
  const [choices, setChoices] = useState(usual);
  const [highlightId, setHighlightId] = useState<string>();
  const choose = (changes: Partial<Choices>) => setChoices((last) => ({ ...last, ...changes }));
  const { query, scope } = hub;

  useEffect(() => {
    if (!isShown || navToPing === undefined) return;
    const ping = pings.pingById(pings.takeNavToPing() ?? "");
    hub.choose({ showsPings: true, query: "" });
    if (!ping) return;
    // No earlier choice may hide its card.
    const isHidden = ping.done || choices.filter === "done";
    choose({ handles: usual.handles, ...(isHidden && { filter: "all" }) });
    setHighlightId(ping.id);
  });
  useEffect(() => {
    if (highlightId === undefined) return;
    const end = clock.after(highlightLasts, () => setHighlightId(undefined));
    return () => end.stop();
  }, [clock, highlightId]);

  return {
    ...choices,
    all,
    choose,
    highlightId,
    query,
    scope,
    count: pingsShown(all, { ...usual, query: "", scope }).length,
    ...(scope !== undefined && {
      handles: usual.handles,
      grouping: choices.grouping === "handle" ? "date" : choices.grouping,
    }),
  };
}
