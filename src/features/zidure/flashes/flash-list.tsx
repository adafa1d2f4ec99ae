/*
 * Renders the page that lists whose Flashes are live, with the user's own line on top and the
 * others split by whether something unseen waits. The authors come from the shared `flashes`
 * store, which the page reloads through `useFresh`, by pulling and by the button in the bar. Taps
 * go through `flashWays`, which opens the viewer, the composer or the Flashbacks from the place of
 * this page.
 */
import { AuthorLine, AuthorList, AuthorSection } from "#features/flashes/strip/author-list.tsx";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp, useAppData } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { V4HomeMark } from "../elements/pages/home-mark.tsx";
import { V4Pull, V4RefreshButton } from "../elements/pages/refreshing.tsx";
import { useFresh } from "../elements/pages/use-fresh.ts";
import { v4Ago } from "../post-cards/ages.ts";
import styles from "./flash-list.module.css";
import type { FlashAuthor } from "./flash-records.ts";
import { FlashRing, MyFlashRing } from "./flash-ring.tsx";

/** Everybody whom the user follows and who has posted a Vazad in the last day, the latest first. */
export function V4FlashList() {
  const here = usePlace();
  const { flashWays, flashes } = here.app.zidure;
  // `toSorted` makes a copy, so the store's own list keeps its order for others who read it, such
  // as the row above a feed. Filtering keeps the order, so both sections start with their latest
  // author.
  const authors = useAppData(() => flashes.authors.toSorted((one, other) => other.newest - one.newest));
  const refresh = useAction(() => flashes.reloadFlashes());
  useFresh(async () => void (await flashes.reloadFlashes()));
  const lookBack = useAction(() => flashWays.openFlashbacks(here));
  const bar = (
    <VelmuraAppBar
      title="Flashes"
      home={false}
      actions={
        <>
          <IconButton
            icon="autoAwesomeMotion"
            size={24}
            label="My Flashbacks"
            data-testid="v4-flashlist-flashbacks"
            onClick={lookBack.run}
          />
          <V4RefreshButton busy={refresh.busy} onRefresh={refresh.run} />
          <V4HomeMark />
        </>
      }
    />
  );
  // Both sections filter the same list by `unseen`, so an author is in exactly one of them, and
  // moves to the other once that flag changes. The hint at the end depends on the whole list, not
  // on either section.
  return (
    <PageScaffold appBar={bar}>
      <V4Pull busy={refresh.busy} onRefresh={refresh.run} />
      <AuthorList testId="v4-flashlist">
        <Text as="h2">MY STATUS</Text>
        <MyLine />
        <Section label="RECENT UPDATES" authors={authors.filter(({ unseen }) => unseen)} />
        <Section label="VIEWED UPDATES" authors={authors.filter(({ unseen }) => !unseen)} />
        {authors.length === 0 && (
          <Text as="p" className={styles.none} data-testid="v4-flashlist-none">
            No @handle you follow has posted a Vazad in the last 24 hours.
          </Text>
        )}
      </AuthorList>
    </PageScaffold>
  );
}

function MyLine() {
  const here = usePlace();
  const { flashWays, flashes, profile } = here.app.zidure;
  // The user's own Flashes run from the oldest to the latest, so the last one gives the age.
  // `undefined` means there are none, and then a tap adds one instead of opening the viewer.
  const newest = useApp(() => flashes.mine.at(-1)?.created);
  // Hooks have to run on every render, so the age is worked out even with nothing posted. It then
  // counts from 0, but the line shows "Add a Vazad" in its place.
  const age = useAge(newest);
  const add = useAction(() => flashWays.addFlash(here));
  const open = useAction(() =>
    profile.ownVoice ? flashWays.openFlashes(here, profile.ownVoice.id) : undefined,
  );
  return (
    <AuthorLine
      ring={<MyFlashRing always />}
      name="Your Vazad"
      note={newest === undefined ? "Add a Vazad" : verbatim(age)}
      onTap={newest === undefined ? add.run : open.run}
      testId="v4-flashlist-mine"
      trailing={
        <IconButton
          icon="addCircleOutline"
          size={24}
          label="Add a Vazad"
          data-testid="v4-flashlist-add"
          onClick={add.run}
        />
      }
    />
  );
}

const keyOf = ({ id }: FlashAuthor) => id;

function Section({ authors, label }: { authors: readonly FlashAuthor[]; label: string }) {
  return (
    <AuthorSection label={label} authors={authors} keyOf={keyOf}>
      {(author, tabIndex) => <Line author={author} tabIndex={tabIndex} />}
    </AuthorSection>
  );
}

function Line({ author, tabIndex }: { author: FlashAuthor; tabIndex: number }) {
  const here = usePlace();
  const { handle, id, newest, unseen } = author;
  const { flashWays } = here.app.zidure;
  const age = useAge(newest);
  const open = useAction(() => flashWays.openFlashes(here, id));
  return (
    <AuthorLine
      ring={<FlashRing of={author} ring={unseen ? "unseen" : "seen"} />}
      name={verbatim(`@${handle}`)}
      note={verbatim(age)}
      onTap={open.run}
      tabIndex={tabIndex}
      testId={`v4-flashlist-${id}`}
    />
  );
}

/**
 * The clock is read within the selector of `useApp`, so the age is worked out from the app's own
 * time and in the user's language.
 */
function useAge(posted = 0): string {
  const lang = useLang();
  return useApp(({ clock }) => v4Ago(posted, clock.now(), lang));
}
