import type { ReactNode } from "react";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp, useAppData } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { v4Ago } from "../cards/ages.ts";
import { V4HomeMark } from "../elements/pages/home-mark.tsx";
import { V4Pull, V4RefreshButton } from "../elements/pages/refreshing.tsx";
import styles from "./flash-list.module.css";
import type { FlashAuthor } from "./flash-records.ts";
import { FlashRing, MyFlashRing } from "./flash-ring.tsx";

/** Everybody whom the user follows and who has posted a Vazad in the last day, the latest first. */
export function V4FlashList() {
  const here = usePlace();
  const { flashWays, flashes } = here.app.zidure;
  const authors = useAppData(() => flashes.authors.toSorted((one, other) => other.newest - one.newest));
  const refresh = useAction(() => flashes.reloadFlashes());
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
  return (
    <PageScaffold appBar={bar}>
      <V4Pull busy={refresh.busy} onRefresh={refresh.run} />
      <div className={styles.list} data-testid="v4-flashlist">
        <Text as="h2">MY STATUS</Text>
        <MyRow />
        <Section label="RECENT UPDATES" authors={authors.filter(({ unseen }) => unseen)} />
        <Section label="VIEWED UPDATES" authors={authors.filter(({ unseen }) => !unseen)} />
        {authors.length === 0 && (
          <Text as="p" className={styles.none} data-testid="v4-flashlist-none">
            No @handle you follow has posted a Vazad in the last 24 hours.
          </Text>
        )}
      </div>
    </PageScaffold>
  );
}

function MyRow() {
  const here = usePlace();
  const { flashWays, flashes, profile } = here.app.zidure;
  const newest = useApp(() => flashes.mine.at(-1)?.created);
  const add = useAction(() => flashWays.addFlash(here));
  const open = useAction(() =>
    profile.myVoice ? flashWays.openFlashes(here, profile.myVoice.id) : undefined,
  );
  return (
    <div className={styles.line}>
      <Row
        ring={<MyFlashRing always />}
        title={<Text as="strong">Your Vazad</Text>}
        newest={newest}
        onTap={newest === undefined ? add.run : open.run}
        testId="v4-flashlist-mine"
      />
      <IconButton
        icon="addCircleOutline"
        size={24}
        label="Add a Vazad"
        data-testid="v4-flashlist-add"
        onClick={add.run}
      />
    </div>
  );
}

const keyOf = ({ id }: FlashAuthor) => id;

function Section({ authors, label }: { authors: readonly FlashAuthor[]; label: string }) {
  if (authors.length === 0) return null;
  return (
    <section>
      <Text as="h2">{label}</Text>
      <RowsInSight name={label} items={authors} keyOf={keyOf}>
        {(author, tabIndex) => <AuthorRow author={author} tabIndex={tabIndex} />}
      </RowsInSight>
    </section>
  );
}

function AuthorRow({ author, tabIndex }: { author: FlashAuthor; tabIndex: number }) {
  const here = usePlace();
  const { handle, id, newest, unseen } = author;
  const { flashWays } = here.app.zidure;
  const open = useAction(() => flashWays.openFlashes(here, id));
  return (
    <Row
      ring={<FlashRing of={author} ring={unseen ? "unseen" : "seen"} />}
      title={
        <Text as="strong" verbatim maxLines={1}>
          {`@${handle}`}
        </Text>
      }
      newest={newest}
      onTap={open.run}
      tabIndex={tabIndex}
      testId={`v4-flashlist-${id}`}
    />
  );
}

interface RowProps {
  ring: ReactNode;
  title: ReactNode;
  /** When the latest was posted. Without any, the row offers to add one. */
  newest: number | undefined;
  onTap: () => void;
  tabIndex?: number;
  testId: string;
}

function Row({ newest, onTap, ring, tabIndex, testId, title }: RowProps) {
  const lang = useLang();
  const age = useApp(({ clock }) => (newest === undefined ? undefined : v4Ago(newest, clock.now(), lang)));
  return (
    <button type="button" className={styles.row} tabIndex={tabIndex} data-testid={testId} onClick={onTap}>
      {ring}
      <span className={styles.texts}>
        {title}
        {age === undefined ? (
          <Text className={styles.note}>Add a Vazad</Text>
        ) : (
          <Text verbatim className={styles.note}>
            {age}
          </Text>
        )}
      </span>
    </button>
  );
}
