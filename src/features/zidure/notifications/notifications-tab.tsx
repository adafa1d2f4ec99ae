/*
 * Draws the notifications tab: a header with refresh, filter and delete, and below it either the
 * entries or the chat requests. The list lives in the app state; this component watches it while
 * in sight, reports when the user comes and goes, and fetches on opening and on request. Fetched
 * news reaches the rows through that state, while the answer only decides between an empty page
 * and a waiting one. Entries and requests are both grouped under headings of time.
 */
import { type ReactNode, useEffect, useMemo, useState } from "react";
import type { AppState } from "#core/hall.ts";
import { tabs } from "#core/tabs.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import iconButton from "#ui/elements/buttons/icon-button.module.css";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useMenu } from "#ui/over/popups/popup-menu.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { useInSight } from "#ui/reach.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { V4Band } from "../elements/forms/rules.tsx";
import { v4MenuItem } from "../elements/menu-item.ts";
import { V4Pull, V4RefreshButton } from "../elements/pages/refreshing.tsx";
import { type Answer, useFresh } from "../elements/pages/use-fresh.ts";
import { V4Empty } from "../elements/pages/v4-empty.tsx";
import { V4Header } from "../elements/pages/v4-header.tsx";
import { Waiting } from "../elements/pages/waiting.tsx";
import { useEchoInFront } from "../front/use-echo-in-front.ts";
import { publicTabs } from "../front/zidure-front.ts";
import { RequestCard } from "../requests/request-card.tsx";
import { EchoRequestsRow } from "../requests/requests-row.tsx";
import { showEchoBlockedSheet } from "../requests/show-blocked.ts";
import { whyNone } from "../requests/why-none.ts";
import { noAnswer } from "../service/refusal-texts.ts";
import { deleteNotifications } from "./delete-notifications.ts";
import { emptyTexts, type NotifFilter, notifFilters } from "./filters.ts";
import type { NotifEntry } from "./notif-entry.ts";
import { NotifRow } from "./notif-row.tsx";
import { type NotifWhen, notifWhen, whenTitles } from "./notif-when.ts";
import styles from "./notifications-tab.module.css";
import { ReportNotices } from "./report-notices.tsx";

/** The user has the tab before them. What they have opened from it may lie above. */
function isVisiting({ home, zidure }: AppState): boolean {
  return home.tab === tabs.echoes && zidure.front.tab === publicTabs.notifications;
}

/** What happened on the user's public side. */
export function V4Notifications() {
  const here = usePlace();
  const menu = useMenu();
  const { communities, notifications, posts, profile, refreshes } = useAppState().zidure;
  // Undefined means that all is shown. The menu and the texts for an empty list call that "all".
  const [filter, setFilter] = useState<NotifFilter>();
  const visiting = useApp(isVisiting);
  const inSight = useInSight();
  // The cleanup that `watch` gives back runs when the view is covered or leaves.
  useEffect(() => (inSight ? notifications.watch() : undefined), [inSight, notifications]);
  useEffect(() => {
    // Unlike being in sight, visiting goes on while a page opened from here lies above. So looking
    // into an entry and coming back doesn't count as leaving, and `seen` isn't called for it.
    if (!visiting) return;
    notifications.opened();
    return () => notifications.seen();
  }, [notifications, visiting]);

  // Runs after each fetch, so that what arrives before the user's eyes counts as seen. It asks the
  // app state anew instead of using `visiting`, which would still hold the value from before the
  // fetch.
  function came(): void {
    if (!here.gone && isVisiting(here.app)) notifications.seen();
  }
  const refresh = useAction(async () => {
    // Both run at once, and only the refusal of the first is told to the user.
    const [refusal] = await Promise.all([refreshes.refreshHome(), communities.reading.refreshAll()]);
    if (!here.gone) tellOutcome(here, refusal);
    came();
  });
  useEchoInFront(useApp(({ zidure }) => zidure.profile.myVoice?.id));
  // The posts can be fetched only once the voice is known, so that step waits for the first two. A
  // user without a voice skips it and gets no refusal, as having none is a valid answer.
  const answer = useFresh(async () => {
    const [own] = await Promise.all([profile.loadMyVoice(), communities.reading.refreshAll()]);
    // Nobody can tell yet whether there is one.
    if (!own && !profile.myVoiceLoaded) return noAnswer;
    const refusal = own && (await posts.fetchPublicPosts(own.id));
    came();
    return refusal;
  });
  async function choose(below: HTMLElement): Promise<void> {
    const entries = notifFilters.map(({ icon, label, value }) =>
      v4MenuItem(value, icon, label, {
        checked: value === (filter ?? "all"),
        testId: `v4-notif-filter-${value}`,
      }),
    );
    const chosen = await menu(below, { name: "Filter", entries });
    // Tapping the ticked filter again takes it off: with "likes" on, a tap on "likes" leads back
    // to all. A menu closed without a choice changes nothing.
    if (chosen) setFilter(chosen === "all" || chosen === filter ? undefined : chosen);
  }

  const bar = (
    <V4Header title="Notifications" testId="v4-notif-header">
      <V4RefreshButton busy={refresh.busy} onRefresh={refresh.run} />
      <TipButton
        label="Filter"
        className={iconButton.button}
        data-testid="v4-notif-filter"
        onClick={({ currentTarget }) => void choose(currentTarget)}
      >
        <span className={styles.filter} data-on={filter !== undefined}>
          <Icon name="tune" />
        </span>
      </TipButton>
      <IconButton
        icon="deleteOutline"
        size={24}
        label="Delete notifications"
        data-testid="v4-notif-delete"
        onClick={() => void deleteNotifications(here, filter)}
      />
    </V4Header>
  );
  return (
    <PageScaffold appBar={bar}>
      <V4Pull busy={refresh.busy} onRefresh={refresh.run} />
      <div className={styles.list} data-testid="notif-list">
        {filter === "requests" ? <Requests /> : <Entries answer={answer} filter={filter} />}
      </div>
    </PageScaffold>
  );
}

interface Row {
  readonly entry: NotifEntry;
  /** Stands above the first entry of its time. */
  readonly heading: NotifWhen | undefined;
}

/**
 * Rows are known by the entry alone, so one whose heading comes or goes keeps its identity.
 */
const keyOf = ({ entry }: Row) => entry.id;

interface EntriesProps {
  /**
   * Requests are left out by type, since the tab draws them with a component of their own.
   */
  filter: Exclude<NotifFilter, "requests"> | undefined;
  answer: Answer | undefined;
}

/**
 * Shows entries as soon as there are any, even before the fetch has ended. Without any, "Nothing
 * new" appears only after an answer without a problem; until then, or after a problem, the waiting
 * view stands there, busy as long as no answer has come.
 */
function Entries({ answer, filter }: EntriesProps) {
  const { entries, fresh, requests, today } = useApp(({ clock, zidure }) => ({
    entries: zidure.notifications.entries,
    requests: zidure.requests.voiceRequests,
    fresh: zidure.requests.requestsFresh,
    today: startOfDay(clock.now()),
  }));
  // Filtering comes before the headings, or a heading would be lost together with the hidden entry
  // that carried it.
  const rows = useMemo(
    () => withHeadings(entries?.filter(({ kind }) => !filter || kind === filter) ?? [], today),
    [entries, filter, today],
  );
  if (!entries) return null;
  // Requests stand above the entries only without a filter, and they change the words for an empty
  // list to "Nothing else is new".
  const asked = !filter && requests.length > 0;
  return (
    <>
      {!filter && <ReportNotices />}
      {asked && (
        <>
          <EchoRequestsRow requests={requests} fresh={fresh} />
          <V4Band />
        </>
      )}
      <RowsInSight name="Notifications" items={rows} keyOf={keyOf}>
        {({ entry, heading }, tabIndex) => (
          <>
            {heading && <Heading when={heading} />}
            <NotifRow entry={entry} today={today} tabIndex={tabIndex} />
            <V4Band />
          </>
        )}
      </RowsInSight>
      {rows.length > 0 ? null : answer && !answer.problem ? (
        <Nothing title={asked ? "Nothing else is new" : "Nothing new"} text={emptyTexts[filter ?? "all"]} />
      ) : (
        <Waiting busy={!answer} />
      )}
    </>
  );
}

/** Lists who asks the user to talk. */
function Requests() {
  const here = usePlace();
  const { anyBlocked, requests, today, why } = useApp(({ clock, zidure }) => ({
    requests: zidure.requests.voiceRequests,
    anyBlocked: zidure.inbox.blockedEchoKeys.size > 0,
    today: startOfDay(clock.now()),
    why: whyNone(zidure.profile.myVoice?.dm),
  }));
  return (
    <>
      {requests.map((request, index) => {
        // The first request has none before it, so `before` is undefined and its heading shows.
        // For today, today and yesterday, the first and the third get one.
        const [when, before] = [request, requests[index - 1]].map((one) => one && notifWhen(one.at, today));
        return (
          <div key={request.id}>
            {when && when !== before && <Heading when={when} />}
            <RequestCard here={here} request={request} />
            <V4Band />
          </div>
        );
      })}
      {requests.length === 0 && <Nothing title="Nothing new" text={why} />}
      {anyBlocked && (
        <Centred>
          <VelmuraButton
            label="Blocked senders"
            icon="block"
            kind="secondary"
            onPressed={() => void showEchoBlockedSheet(here)}
            testId="notif-blocked"
          />
        </Centred>
      )}
    </>
  );
}

function Heading({ when }: { when: NotifWhen }) {
  return (
    <Text as="h2" className={styles.heading} data-testid={`notif-when-${when}`}>
      {whenTitles[when]}
    </Text>
  );
}

function Nothing({ title, text }: { title: Words; text: Words }) {
  return <V4Empty icon="notificationsNone" title={title} text={text} testId="notif-empty" />;
}

function Centred({ children }: { children: ReactNode }) {
  return <div className={styles.centred}>{children}</div>;
}

/**
 * Compares each entry with the one just before it, so the entries have to come sorted by time;
 * otherwise the same heading would show more than once.
 */
function withHeadings(entries: readonly NotifEntry[], today: number): Row[] {
  // Undefined equals no time, so the first entry gets a heading in any case.
  let last: NotifWhen | undefined;
  return entries.map((entry) => {
    const when = notifWhen(entry.at, today);
    const heading = when === last ? undefined : when;
    last = when;
    return { entry, heading };
  });
}

/** Gives one time all day long, so that nothing is drawn anew before midnight. */
function startOfDay(now: number): number {
  // Midnight in the user's own time zone, as a number: 14:05 and 23:59 of one day give the same. A
  // Date object would be a new one each time and would defeat the comparisons in `useMemo` and in
  // the memoized row.
  return new Date(now).setHours(0, 0, 0, 0);
}
