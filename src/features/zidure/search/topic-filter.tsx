/*
 * Shows a sheet with a grid of topics and hands the choice to the search after the sheet has
 * closed. The grid reports each change twice: to the component's state, which redraws it, and
 * through `change` to the function that opened the sheet and waits for its end.
 */
import { useState } from "react";
import { EchoTopics } from "#records/zidure/topics.ts";
import { useAppState } from "#ui/app-scope.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import { V4TopicGrid } from "../elements/topics/topic-grid.tsx";
import styles from "./v4-search.module.css";

/** Lets the user choose the topics that the search keeps to. They count once the sheet is closed, in whatever way. */
export async function openFilter(here: Place): Promise<void> {
  const { search, v4 } = here.app.zidure;
  // Without a choice nothing is left out.
  const initial = v4.topics.length > 0 ? v4.topics : EchoTopics.allCodes;
  // Stays undefined if nothing was changed, and the search is then left alone. Handing back
  // `initial` instead would replace an empty list of topics by all codes and search again for
  // nothing.
  let chosen: readonly string[] | undefined;
  const change = (codes: readonly string[]) => {
    chosen = codes;
  };
  await showVelmuraSheet(here, TopicFilter, { initial, change }, { title: "Your Topics" });
  // The place may have gone while the sheet was open.
  if (chosen && !here.gone) await search.setTopics(chosen);
}

interface TopicFilterProps {
  initial: readonly string[];
  change: (codes: readonly string[]) => void;
}

function TopicFilter({ change, initial }: TopicFilterProps) {
  const { word } = useAppState().program.platform.device;
  const [codes, setCodes] = useState(initial);
  return (
    <div className={styles.filter}>
      <Text as="p" slots={[[word]]} data-testid="v4-filter-help">
        {"Turn a topic off to leave it out of what Search finds and suggests. They stay on this {0}."}
      </Text>
      <V4TopicGrid
        codes={codes}
        testId="v4-filter"
        onChange={(next) => {
          setCodes(next);
          change(next);
        }}
      />
    </div>
  );
}
