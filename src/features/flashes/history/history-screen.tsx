/*
 * Shows the user's own Flashes as a list that is narrowed by the search words first and by kind
 * after that. The history comes from the shared app state, while the filter and the query live in
 * the screen and are gone with it. A tap on a row opens its insights; a long press or the options
 * button opens a menu. That menu only answers with "delete", and the row then has the question
 * asked and the deletion done.
 */
import { useState } from "react";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useAppData, useAppState } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { FilterTitle } from "#ui/elements/choosers/filter-row.tsx";
import { FilteredList } from "#ui/elements/choosers/filtered-list.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { useLongPress } from "#ui/gestures/long-press.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraModal, showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { type HistoryBucket, historyBucketOf, historyBuckets } from "../history-bucket.ts";
import { NothingPosted } from "../nothing-posted.tsx";
import type { StoryItem } from "../story-item.ts";
import { postedWhen } from "../story-texts.ts";
import styles from "./history-screen.module.css";
import { InsightsSheet } from "./insights-sheet.tsx";
import { deleteAsked, StoryMenu } from "./story-menu.tsx";
import { storyPreview } from "./story-preview.ts";

/**
 * One table for the title, the filter choices and the row icons. Its type demands an entry for
 * each bucket, so a new one without a label and an icon doesn't compile.
 */
const looks: Record<HistoryBucket, { label: string; icon: IconName }> = {
  all: { label: "All", icon: "bolt" },
  text: { label: "Text", icon: "chatBubble" },
  photo: { label: "Photo", icon: "image" },
  video: { label: "Video", icon: "videocam" },
  audio: { label: "Audio", icon: "mic" },
};

/** All that the user has posted and not deleted, with what became of it. */
export function StoryHistoryScreen() {
  const history = useAppData(({ flashes }) => flashes.list.myStoryHistory);
  const [filter, setFilter] = useState<HistoryBucket>("all");
  const [query, setQuery] = useState("");
  const wanted = query.trim().toLowerCase();
  // Only the body is searched, not the name that a row shows for media, so an item without a body
  // drops out with the first letter typed. " Sun " becomes "sun" and finds "Sunday walk"; blanks
  // alone find everything.
  const found = history.filter(({ body = "" }) => !wanted || body.toLowerCase().includes(wanted));
  // Works on what the search has found, so the counts beside the filters follow the query: if it
  // leaves two texts of a long history, "All" and "Text" say 2 and the others 0.
  const inBucket = (bucket: HistoryBucket) =>
    found.filter(({ kind }) => bucket === "all" || historyBucketOf(kind) === bucket);
  const shown = inBucket(filter);
  const bar = <VelmuraAppBar title={<FilterTitle title="My Flashbacks" filter={looks[filter].label} />} />;
  // Asks the whole history, not `shown`: a search or filter without a match must keep the list
  // with its search field, or the user couldn't undo it. The hooks stand above this return because
  // they have to run in every render.
  if (history.length === 0)
    return (
      <PageScaffold appBar={bar}>
        <NothingPosted
          icon="autoAwesomeMotion"
          text="You haven't posted a Vazad yet — once you do, it'll show up here."
        />
      </PageScaffold>
    );
  return (
    <PageScaffold appBar={bar}>
      <FilteredList
        search={{ hint: "Search your Flashbacks", value: query, onChange: setQuery }}
        filters={{
          items: historyBuckets.map((bucket) => ({ ...looks[bucket], count: inBucket(bucket).length })),
          selected: historyBuckets.indexOf(filter),
          // The index fits because the choices are mapped from `historyBuckets` in the same order.
          // One outside of it falls back to "all".
          onSelect: (index) => setFilter(historyBuckets[index] ?? "all"),
          keyPrefix: "flashbacks-filter",
        }}
        none={shown.length > 0 ? undefined : wanted ? "No Flashes match." : "Nothing in this filter yet."}
        note="Your own Flashes, kept on this device only — a contact's Vazad still disappears in 24h either way."
      >
        <RowsInSight name="My Flashbacks" items={shown} keyOf={({ id }) => id}>
          {(item, tabIndex) => <HistoryRow item={item} tabIndex={tabIndex} />}
        </RowsInSight>
      </FilteredList>
    </PageScaffold>
  );
}

function HistoryRow({ item, tabIndex }: { item: StoryItem; tabIndex: number }) {
  const here = usePlace();
  const lang = useLang();
  const { connection, flashes } = useAppState();
  const { id, kind, reactions, repliers, ts, viewers } = item;
  // The age is told against `sharedNow`, the clock from which a new post also takes its `ts`.
  const { isLive, when } = useAppData(() => ({
    isLive: flashes.list.isLive(item),
    when: postedWhen(ts, connection.sharedNow),
  }));
  const preview = storyPreview(item);
  // Hands over the id alone; the sheet looks the item up itself.
  const showInsights = useAction(() => showVelmuraModal(here, InsightsSheet, { id }));
  // Any answer but "delete" ends here, as when the menu has taken the Flash down itself. The
  // question waits for the sheet's answer.
  const showMenu = useAction(async () => {
    const choice = await showVelmuraSheet(here, StoryMenu, { item }, { title: preview, menu: true });
    if (choice === "delete") await deleteAsked(here, item);
  });
  const press = useLongPress(showMenu.run);
  // Reactions are a map by name, so somebody who changes the emoji still counts once.
  const counts = [
    lang.plural(viewers.length, "1 view", `${viewers.length} views`),
    lang.plural(repliers.length, "1 reply", `${repliers.length} replies`),
    lang.plural(reactions.size, "1 reaction", `${reactions.size} reactions`),
  ];
  // The options button stands beside the row's button, since HTML allows no button within another.
  // `onClick` comes after the spread `press`, so the row's own handler wins.
  return (
    <div className={styles.line} data-testid="flashback">
      <button type="button" className={styles.row} tabIndex={tabIndex} {...press} onClick={showInsights.run}>
        <IconOrb name={looks[historyBucketOf(kind)].icon} size={46} />
        <span className={styles.texts}>
          <span className={styles.first}>
            <Text {...worded(preview)} as="strong" maxLines={1} />
            {isLive && <Text className={styles.live}>LIVE</Text>}
          </span>
          <span className={styles.counts}>
            <Icon name="visibility" size={15} />
            <Text verbatim maxLines={1}>
              {counts.join(" · ")}
            </Text>
          </span>
        </span>
        <span className={styles.end}>
          <Text verbatim as="strong">{`${viewers.length}`}</Text>
          <Text {...worded(when)} />
        </span>
      </button>
      <IconButton icon="moreVert" size={24} label="Options" tabIndex={tabIndex} onClick={showMenu.run} />
    </div>
  );
}
