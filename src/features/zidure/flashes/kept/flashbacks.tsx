/*
 * Lists the user's kept Vazads with their state and counts, and leads from each to its stats
 * sheet. The rows come from holdings.flashbacks, so they can be shown before any request is
 * answered; the counts live in this page's own state and are joined to the rows by id. A refresh
 * runs when the page opens, on pull and on the button, and all three share one action and its busy
 * flag.
 */
import { useEffect, useEffectEvent, useState } from "react";
import { asInteger, asText } from "#core/json.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { V4Band } from "../../elements/forms/rules.tsx";
import { V4HomeMark } from "../../elements/pages/home-mark.tsx";
import { V4Pull, V4RefreshButton } from "../../elements/pages/refreshing.tsx";
import { V4Empty } from "../../elements/pages/v4-empty.tsx";
import { v4Ago } from "../../post-cards/ages.ts";
import type { Flashback } from "../../state/v4-records.ts";
import { type FlashStats, isLive } from "../flash-records.ts";
import styles from "./kept.module.css";

/**
 * The keys are typed as unknown so that a kept record's kind can be looked up without checking it
 * first. A kind that isn't listed here gets ofWords.
 */
const kinds: ReadonlyMap<unknown, { icon: IconName; name: string }> = new Map([
  ["photo", { icon: "photoOutlined", name: "Photo" }],
  ["clip", { icon: "videocamOutlined", name: "Clip" }],
]);
const ofWords = { icon: "textFields", name: "Text" } as const;

const keyOf = ({ id }: Flashback) => id;

/** Every Vazad that the user has posted, with its numbers. */
export function V4Flashbacks() {
  const here = usePlace();
  const { flashWays, flashes, holdings, profile } = here.app.zidure;
  const all = useApp(() => holdings.flashbacks.value);
  // Empty until the first refresh is through. A row whose id has no entry shows zeros.
  const [stats, setStats] = useState<ReadonlyMap<string, FlashStats>>(new Map());
  // The order matters: reloadFlashes may add new Flashbacks to the holdings, and the stats are
  // then asked for with the ids as they are after that. Reading the ids from `all` instead would
  // use the list of the render in which the refresh began and miss those just added.
  const refresh = useAction(async () => {
    const voice = profile.myVoice?.id;
    // Without a voice there is nobody to ask for, and the kept rows stay as they are.
    if (voice === undefined) return;
    await flashes.reloadFlashes();
    const found = await flashes.flashStats(voice, holdings.flashbacks.value.map(keyOf));
    // The page may have been left during the two requests. The new map replaces the old one whole.
    if (!here.gone) setStats(found);
  });
  // The effect event lets the effect below keep an empty dependency list, so the refresh starts on
  // mount and not again whenever a render makes a new action.
  const begin = useEffectEvent(() => void refresh.run());
  useEffect(() => begin(), []);
  const add = useAction(() => flashWays.addFlash(here));
  const bar = (
    <VelmuraAppBar
      title="My Flashbacks"
      home={false}
      actions={
        <>
          <V4RefreshButton busy={refresh.busy} onRefresh={refresh.run} />
          <IconButton
            icon="add"
            size={24}
            label="Add a Vazad"
            data-testid="v4-flashbacks-add"
            onClick={add.run}
          />
          <V4HomeMark />
        </>
      }
    />
  );
  return (
    <PageScaffold appBar={bar}>
      <V4Pull busy={refresh.busy} onRefresh={refresh.run} />
      {all.length === 0 ? (
        <V4Empty
          icon="history"
          title="No Flashbacks yet"
          text="Every Vazad you post is kept here with its views, likes and replies."
        />
      ) : (
        <RowsInSight name="My Flashbacks" items={all} keyOf={keyOf}>
          {(flashback, tabIndex) => (
            <>
              <Row flashback={flashback} stats={stats.get(flashback.id)} tabIndex={tabIndex} />
              <V4Band />
            </>
          )}
        </RowsInSight>
      )}
    </PageScaffold>
  );
}

interface RowProps {
  flashback: Flashback;
  stats: FlashStats | undefined;
  tabIndex: number;
}

/**
 * One button for the whole row. It works with kept data whose fields may be absent or of another
 * type, so each is read with a fallback.
 */
function Row({ flashback, stats, tabIndex }: RowProps) {
  const here = usePlace();
  const lang = useLang();
  const { id } = flashback;
  // When nothing but spaces is left, this is "" and the row shows the kind's name, such as
  // "Photo". That name is to be translated, while the user's own words are shown verbatim.
  const words = (asText(flashback.body) ?? "").trim();
  const { icon, name } = kinds.get(flashback.kind) ?? ofWords;
  // Both values depend on time, so they are computed inside useApp. The age goes by the app's
  // clock, but whether the Vazad is live goes by the time told by the relay, as in VoiceFlashes.
  const { age, live } = useApp(({ clock, connection }) => ({
    age: v4Ago(asInteger(flashback.created) ?? 0, clock.now(), lang),
    live: isLive(flashback, stats, connection.toldByRelay),
  }));
  const { amp = 0, replies = 0, views = 0 } = stats ?? {};
  const open = useAction(async () => {
    const { flashWays, profile } = here.app.zidure;
    // Read at the tap, not at render, so that the sheet opens for the voice that the user has
    // then.
    const voice = profile.myVoice?.id;
    if (voice !== undefined) await flashWays.showFlashStats(here, voice, id, words);
  });
  return (
    <button
      type="button"
      className={styles.row}
      tabIndex={tabIndex}
      data-testid={`v4-flashback-${id}`}
      onClick={open.run}
    >
      <span className={styles.kind}>
        <Icon name={icon} />
      </span>
      <span className={styles.texts}>
        <Text as="strong" verbatim={words !== ""} maxLines={1} dir="auto">
          {words || name}
        </Text>
        <Text verbatim className={styles.state} data-live={live}>
          {`${lang.tx(live ? "Live" : "Ended")} · ${age} · 👁 ${views} · ♥ ${amp} · 💬 ${replies}`}
        </Text>
      </span>
      <span className={styles.onwards}>
        <Icon name="chevronRight" />
      </span>
    </button>
  );
}
