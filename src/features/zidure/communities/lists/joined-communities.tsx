/*
 * Shows the communities in which the user is active, with a search, a filter by topic, and the
 * private varos above them. Memberships come live from the app, while the query and the topics are
 * state of this page, and the list is worked out anew from them at each drawing. The filter sheet
 * reports into a local variable of the page, which becomes state when the sheet has closed.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { revOf } from "#records/zidure/communities/changing-record.ts";
import { Membership } from "#records/zidure/communities/membership.ts";
import { EchoTopics } from "#records/zidure/topics.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { BackButton } from "#ui/elements/buttons/back-button.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { VelmuraSearchField } from "#ui/text/search-field.tsx";
import { Text } from "#ui/text/text.tsx";
import { openV4Composer } from "../../composer/open-composer.ts";
import { V4Band } from "../../elements/forms/rules.tsx";
import { V4PostFab } from "../../elements/forms/v4-buttons.tsx";
import { V4HomeMark } from "../../elements/pages/home-mark.tsx";
import { useFresh } from "../../elements/pages/use-fresh.ts";
import { V4Empty } from "../../elements/pages/v4-empty.tsx";
import { V4TopicGrid } from "../../elements/topics/topic-grid.tsx";
import { openVaro } from "../../private-varos/open-varo.ts";
import { useVaros, VaroRow } from "../../private-varos/varo-row.tsx";
import { showCreateCommunity } from "../founding/show-create-community.ts";
import { enterInviteToJoin } from "../page/codes.ts";
import { V4JoinedRow } from "./community-rows.tsx";
import styles from "./lists.module.css";
import { narrowed } from "./narrowed.ts";

/** The communities to which the user belongs. */
export function V4JoinedCommunities({ close }: PageProps) {
  const here = usePlace();
  const [query, setQuery] = useState("");
  const [topics, setTopics] = useState<readonly string[]>([]);
  // Only the map is used below. The count and the revision are in the result so that it also
  // differs when the map is still the same object but a membership came, went or changed.
  const { mine } = useApp(({ zidure }) => {
    const { mine } = zidure.communities.memberships;
    return { mine, count: mine.size, rev: revOf([...mine.values()]) };
  });
  // Requests that wait and communities that were left are no part of this, so somebody who has
  // only asked to join still gets the notice for an empty list.
  const all = [...mine.values()].filter(Membership.isActive);
  // Leading colons of the query are dropped and the rest is looked for in title and handle, so
  // \":::gard\" finds the handle \"gardeners\". A community without topics of its own passes any
  // filter.
  const found = narrowed(all, query, topics);
  const varos = useVaros(query);
  // Somebody may have let the user in meanwhile.
  useFresh(async () => void (await here.app.zidure.communities.reading.refreshAll()));

  // Without a filter the state is an empty array, while the sheet has to show every topic as on.
  // This method translates between the two, once before the sheet opens and once after it has
  // closed.
  async function filter(): Promise<void> {
    let chosen = topics.length > 0 ? topics : EchoTopics.allCodes;
    const initial = chosen;
    // Kept in a variable and not in the state, so the list behind the sheet stays as it is until
    // the sheet closes.
    const change = (codes: readonly string[]) => {
      chosen = codes;
    };
    await showVelmuraSheet(here, TopicFilter, { initial, change }, { title: "Topics" });
    // The page itself may have gone while the sheet was open, and then nothing is set. If there
    // were ten topics, nine left on would be stored as those nine codes, but ten as an empty
    // array, so that the filter button no longer looks pressed.
    if (!here.gone) setTopics(chosen.length >= EchoTopics.allCodes.length ? [] : chosen);
  }

  const bar = (
    <>
      <div className={styles.bar} data-testid="v4-joined-header">
        <BackButton data-testid="v4-joined-back" onClick={() => close()} />
        <Text as="h1" maxLines={1}>
          Communities
        </Text>
        <IconButton
          icon="key"
          size={24}
          label="Enter an invite code"
          data-testid="v4-joined-code"
          onClick={() => enterInviteToJoin(here)}
        />
        <V4HomeMark testId="v4-joined-home" />
      </div>
      <div className={styles.search}>
        <VelmuraSearchField
          hint="Search your communities"
          value={query}
          onChange={setQuery}
          testId="v4-joined-search"
        />
        <TipButton
          label="Filter topics"
          className={styles.filter}
          aria-pressed={topics.length > 0}
          data-testid="v4-joined-filter"
          onClick={filter}
        >
          <Icon name="tune" />
        </TipButton>
      </div>
      <V4Band />
    </>
  );
  // This page belongs to no single community, so the composer is told to let the user choose one.
  const write = () => openV4Composer(here, { chooseCommunity: true });
  // The order of the two notices matters: without any community the narrowed list is empty too,
  // and \"Nothing found\" would hide the way to start one. The varos stand apart from this choice,
  // and follow the query but not the topics.
  return (
    <div className={styles.whole}>
      <PageScaffold appBar={bar}>
        <div className={styles.list} data-testid="v4-joined">
          {varos.length > 0 && (
            <>
              <Text as="h2" className={styles.heading}>
                Private Varos
              </Text>
              {varos.map((varo) => (
                <VaroRow key={varo.chat} varo={varo} onTap={() => void openVaro(here, varo.chat)} />
              ))}
              <V4Band />
            </>
          )}
          {all.length === 0 ? (
            <V4Empty
              icon="groups"
              title="No communities yet"
              text="A community you join or start shows here. Find one with Search, or enter an invite code."
              action={{ label: "Start a community", run: () => void showCreateCommunity(here) }}
              testId="v4-joined-empty"
            />
          ) : found.length === 0 ? (
            <V4Empty
              icon="searchOff"
              title="Nothing found"
              text="None of your communities has that name, or is under the topics left on."
              testId="v4-joined-none"
            />
          ) : (
            <RowsInSight name="Communities" items={found} keyOf={({ id }) => id}>
              {(membership, tabIndex) => (
                <>
                  <V4JoinedRow membership={membership} tabIndex={tabIndex} />
                  <V4Band />
                </>
              )}
            </RowsInSight>
          )}
        </div>
      </PageScaffold>
      {all.length > 0 && <V4PostFab onTap={() => attempt(here, write)} testId="v4-joined-fab" />}
    </div>
  );
}

interface TopicFilterProps {
  /**
   * Read once, when the sheet is first drawn. Later changes go only the other way, through the
   * callback.
   */
  initial: readonly string[];
  change: (codes: readonly string[]) => void;
}

/**
 * The sheet has no button to confirm. Each change is reported at once, so it counts however the
 * sheet is closed.
 */
function TopicFilter({ initial, change }: TopicFilterProps) {
  // The page's variable redraws nothing when it changes, so the grid needs a state of its own.
  const [codes, setCodes] = useState(initial);
  return (
    <div className={styles.topics}>
      <Text as="p">Turn a topic off to leave its communities out of this list.</Text>
      <V4TopicGrid
        codes={codes}
        testId="v4-joined-topic"
        onChange={(next) => {
          setCodes(next);
          change(next);
        }}
      />
    </div>
  );
}
