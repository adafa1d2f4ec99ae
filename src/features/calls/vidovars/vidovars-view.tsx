/*
 * Draws the searchable list of planned calls, the button that makes a new one and the sheet that
 * picks a filter. The view holds the query, filter, sort and number of cards drawn. At each
 * drawing it filters the app's upcoming and past calls, groups them into sections and cuts those
 * to the number drawn. Scrolling raises that number, and the sheet hands its choice back through
 * `close`.
 */
import { useEffect, useRef, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { useNow } from "#features/pings/use-now.ts";
import { useAppData } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { GradientFab } from "#ui/elements/buttons/gradient-fab.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { MenuButton, marked } from "#ui/over/popups/menu-button.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { VelmuraSearchField } from "#ui/text/search-field.tsx";
import { Text } from "#ui/text/text.tsx";
import { showNewVidovArSheet } from "./show-vidovar-sheet.ts";
import { VidovArCard } from "./vidovar-card.tsx";
import {
  type Section,
  type VidovArFilter,
  type VidovArSort,
  vidovArFilters,
  vidovArMatches,
  vidovArPasses,
  vidovArSearchHint,
  vidovArSections,
  vidovArSorts,
  vidovArWho,
} from "./vidovar-texts.ts";
import type { Planned } from "./vidovars.ts";
import styles from "./vidovars-view.module.css";

/** More cards are drawn as the user comes near the last. Friends can plan thousands, which would hold up the window. */
const drawnAtOnce = 50;

/** All calls that are planned, and those that are over. */
export function VidovArsView() {
  const [query, setQuery] = useState("");
  const [filter, setFilter] = useState<VidovArFilter>("all");
  const [sort, setSort] = useState<VidovArSort>("upcoming");
  // Counts cards over all sections together. It only grows while the view is open: another filter
  // or sort keeps the number reached so far.
  const [drawn, setDrawn] = useState(drawnAtOnce);
  const here = usePlace();
  const lang = useLang();
  const now = useNow();
  const search = useRef<HTMLDivElement>(null);
  const hint = useSearchHint(search);
  const { count, past, upcoming } = useAppData((app) => {
    const { vidovArs } = app.calls;
    // The filter comes first, so the names for the search are put together only for calls that
    // pass it.
    const shown = ({ schedule }: Planned) =>
      vidovArPasses(schedule, filter, app.relayAccountId) &&
      vidovArMatches(schedule, query.trim(), vidovArWho(app, schedule));
    // Counted before filter and search. That tells an empty list, which explains how to plan a
    // call, from one in which nothing matches.
    return {
      count: vidovArs.callSchedules.size,
      upcoming: vidovArs.schedulesUpcoming.filter(shown),
      past: vidovArs.schedulesPast.filter(shown),
    };
  });
  // Empty sections are dropped here, and `vidovArSections` makes none, so no sections at all means
  // that no call matches. The order in which upcoming and past are joined doesn't matter, as they
  // are sorted again by date.
  const sections: Section[] =
    sort === "upcoming"
      ? [
          { title: "Coming up", planned: upcoming },
          { title: "Past", planned: past },
        ].filter(({ planned }) => planned.length > 0)
      : vidovArSections([...upcoming, ...past], sort, now, lang);

  function drawMore({ clientHeight, scrollHeight, scrollTop }: HTMLElement): void {
    // `scrollTop` is the upper edge of what is visible, so one of the three heights is the visible
    // part itself. In a list 600 pixels high, 50 more cards come once less than 1200 pixels are
    // left below the visible part.
    if (scrollHeight - scrollTop < 3 * clientHeight) setDrawn(drawn + drawnAtOnce);
  }

  async function pickFilter(): Promise<void> {
    const picked = await showVelmuraSheet<{ current: VidovArFilter }, VidovArFilter>(
      here,
      FilterSheet,
      { current: filter },
      { title: "Show" },
    );
    // A sheet that gives no choice leaves the filter as it was.
    if (picked) setFilter(picked);
  }

  return (
    <div className={styles.view}>
      <div className={styles.controls}>
        <div ref={search} className={styles.search}>
          <VelmuraSearchField hint={hint} value={query} onChange={setQuery} testId="vidovars-search" />
        </div>
        <MenuButton
          label="Sort"
          icon="sort"
          isLit={sort !== "upcoming"}
          entries={() =>
            (Object.keys(vidovArSorts) as VidovArSort[]).map((value) => ({
              ...vidovArSorts[value],
              ...marked(value, sort),
              testId: `vidovars-sort-${value}`,
            }))
          }
          onChosen={setSort}
          testId="vidovars-sort"
        />
        <IconButton
          icon={filter === "all" ? "filterList" : "filterAlt"}
          size={24}
          label={vidovArFilters[filter].label}
          aria-haspopup="dialog"
          className={styles.filter}
          data-lit={filter !== "all"}
          data-testid="vidovars-filter"
          onClick={() => attempt(here, pickFilter)}
        />
      </div>
      <div
        className={styles.list}
        data-scrolls
        data-testid="vidovars-list"
        onScroll={({ currentTarget }) => drawMore(currentTarget)}
      >
        {firstOf(sections, drawn).map(({ planned, title }) => (
          <section key={title} className={styles.section}>
            <Text as="h2" className={styles.heading}>
              {title}
            </Text>
            {planned.map(({ schedule }) => (
              <VidovArCard key={schedule.id} schedule={schedule} />
            ))}
          </section>
        ))}
        {count > 0 && sections.length === 0 && (
          <Text as="p" className={styles.none} data-testid="vidovars-none-match">
            {vidovArFilters[filter].none}
          </Text>
        )}
        {count === 0 && <NoVidovArs />}
      </div>
    </div>
  );
}

/**
 * Shares one count among the sections in their order. With a count of 50 and sections of 30, 40
 * and 10 calls, the first keeps 30, the second 20, and the third gets nothing and is left out with
 * its heading. `left` can't fall below zero, because a slice is never longer than what was left.
 */
function firstOf(sections: readonly Section[], count: number): Section[] {
  let left = count;
  return sections.flatMap(({ planned, title }) => {
    const first = planned.slice(0, left);
    left -= first.length;
    return first.length > 0 ? [{ title, planned: first }] : [];
  });
}

export function NewVidovArButton() {
  const here = usePlace();
  return (
    <GradientFab
      icon="add"
      tooltip="New VidovAr"
      testId="vidovar-new"
      onTap={() => attempt(here, () => showNewVidovArSheet(here))}
    />
  );
}

function NoVidovArs() {
  return (
    <div className={styles.empty}>
      <GradientIcon name="event" size={48} />
      <Text as="h2">No VidovArs yet</Text>
      <Text as="p">
        Plan a call: give it a name, an agenda and a time, and pick who. Everyone invited gets a card in their
        chat and a reminder, and any of them can start it. Tap + to make one.
      </Text>
    </div>
  );
}

/**
 * Each choice closes the sheet with its key, which `pickFilter` receives as `picked`. The keys
 * come from the filter table, so a filter added there appears here by itself.
 */
function FilterSheet({ current, close }: { current: VidovArFilter } & PageProps<VidovArFilter>) {
  return (Object.keys(vidovArFilters) as VidovArFilter[]).map((filter) => (
    <button
      key={filter}
      type="button"
      className={styles.choice}
      aria-current={filter === current}
      data-testid={`vidovar-filter-${filter}`}
      onClick={() => close(filter)}
    >
      <Icon name={vidovArFilters[filter].icon} size={22} />
      <Text>{vidovArFilters[filter].label}</Text>
      {filter === current && <Icon name="check" size={20} />}
    </button>
  ));
}

/** What the field has beside its hint: its icon and its insets. */
const besideHint = 64;

/** The longest hint for which the field has room. */
function useSearchHint(field: { current: HTMLElement | null }): string {
  const lang = useLang();
  // The shortest hint stands until the field is measured, and for good when the box, its input or
  // the canvas context can't be had.
  const [hint, setHint] = useState("Search");
  useEffect(() => {
    const box = field.current;
    const pen = document.createElement("canvas").getContext("2d");
    const input = box?.querySelector("input");
    if (!box || !pen || !input) return;
    // An observer also reports once when it begins to observe, so the first measurement needs no
    // call of its own. The font is read anew each time, since the width of a text depends on it.
    const sizes = new ResizeObserver(() => {
      const { fontFamily, fontSize, fontWeight } = getComputedStyle(input);
      pen.font = `${fontWeight} ${fontSize} ${fontFamily}`;
      // Measures the translated hint: which one is the longest that fits can differ from language
      // to language.
      const widthOf = (text: string) => pen.measureText(lang.tx(text)).width;
      // A box 300 pixels wide leaves 236 for the text.
      setHint(vidovArSearchHint(widthOf, box.clientWidth - besideHint));
    });
    sizes.observe(box);
    // Runs when the language changes or the view goes. Without it the old observer would go on
    // setting hints measured in the former language.
    return () => sizes.disconnect();
  }, [field, lang]);
  return hint;
}
