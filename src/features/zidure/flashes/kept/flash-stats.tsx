/*
 * Shows how one Vazad has done, in three tabs: views, likes together with dislikes, and replies.
 * useFound sits in the sheet, not in a tab, so changing tabs neither repeats its requests nor
 * loses its numbers. It fetches the counts and also asks for the voice's public posts; Replies
 * then picks the answers to this Vazad out of the shared posts store. A progress ring takes the
 * place of all three tabs until the first round of requests has set a result, and later rounds
 * update the numbers in place.
 */
import { useEffect, useState } from "react";
import { VoiceRef } from "#records/zidure/public-post.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { Text } from "#ui/text/text.tsx";
import { VoiceAvatar } from "../../avatars/voice-avatar.tsx";
import { V4Tabs } from "../../elements/forms/choosers.tsx";
import { useFresh } from "../../elements/pages/use-fresh.ts";
import { useEchoInFront } from "../../front/use-echo-in-front.ts";
import { v4Ago } from "../../post-cards/ages.ts";
import type { FlashStats } from "../flash-records.ts";
import styles from "./kept.module.css";

/**
 * Matched by position with testIds and with the tab index in FlashStatsSheet: 0 is views, 1 is
 * likes and anything else is replies. A new order here needs the same new order in both.
 */
const labels = ["Viewed", "Liked", "Replied"];
const testIds = ["views", "likes", "replies"].map((name) => `v4-flash-tab-${name}`);

interface FlashProps {
  voice: string;
  id: string;
}

/**
 * An undefined field means that no round has brought an answer for it yet, which is different from
 * a count of 0.
 */
interface Found {
  readonly stats: FlashStats | undefined;
  readonly dislikes: number | undefined;
}

/** How one of the user's own Flashes has done. */
export function FlashStatsSheet({ id, voice }: FlashProps) {
  const [tab, setTab] = useState(0);
  const found = useFound({ id, voice });
  // If a round ended without stats, found exists but its stats don't, and both counts fall back to
  // 0.
  const { amp = 0, views = 0 } = found?.stats ?? {};
  return (
    <div className={styles.sheet} data-testid="v4-flash-stats-sheet">
      <V4Tabs labels={labels} selected={tab} onSelect={setTab} testId={testIds} />
      {!found ? (
        <div className={styles.wait}>
          <ProgressRing size={28} label="Loading…" />
        </div>
      ) : tab === 0 ? (
        <Count
          icon="visibility"
          count={views}
          unit={views === 1 ? "view" : "views"}
          note="Each watch counts once a day. Who watched is never recorded, not even by us."
          testId="v4-flash-stat-views"
        />
      ) : tab === 1 ? (
        <Count
          icon="favorite"
          count={amp}
          unit={amp === 1 ? "like" : "likes"}
          note="Likes are counted, never named."
          dislikes={found.dislikes}
          testId="v4-flash-stat-likes"
        />
      ) : (
        <Replies id={id} voice={voice} />
      )}
    </div>
  );
}

/**
 * Gives undefined until the first round is through, then the latest known counts.
 */
function useFound({ id, voice }: FlashProps): Found | undefined {
  const { zidure } = useAppState();
  const { flashes, posts, v4 } = zidure;
  const [found, setFound] = useState<Found>();
  // Each begin is paired with an end for the same voice: when the voice or the id changes, the
  // cleanup ends the old read before the new one begins.
  useEffect(() => {
    posts.beginPublicRead(voice, id);
    return () => posts.endPublicRead(voice);
  }, [id, posts, voice]);
  useEchoInFront(voice);
  useFresh(async () => {
    // Started without await, so that the posts load while the stats are being asked for; its
    // result is collected two lines below.
    const reading = posts.fetchPublicPosts(voice);
    const stats = (await flashes.flashStats(voice, [id])).get(id);
    const refusal = await reading;
    // Without an author the dislikes aren't asked for. They stay undefined, and the merge below
    // then keeps the last known number.
    const author = zidure.as(voice, { voice: true });
    const dislikes = author && (await v4.myDislikes(voice, id, author));
    // What wasn't answered this time stays as it was.
    setFound((last) => ({ stats: stats ?? last?.stats, dislikes: dislikes ?? last?.dislikes }));
    return refusal;
  });
  return found;
}

interface CountProps {
  icon: IconName;
  count: number;
  unit: string;
  note: string;
  dislikes?: number | undefined;
  testId: string;
}

/**
 * Dislikes are left out when undefined, but a known 0 is shown, so the check must not become a
 * plain truthiness test.
 */
function Count({ count, dislikes, icon, note, testId, unit }: CountProps) {
  return (
    <div className={styles.count} data-scrolls>
      <Icon name={icon} size={40} />
      <Text verbatim className={styles.number} data-testid={testId}>
        {String(count)}
      </Text>
      <Text as="p">{unit}</Text>
      <Text as="p" className={styles.note}>
        {note}
      </Text>
      {dislikes !== undefined && (
        <>
          <Text as="p" slots={[dislikes]} data-testid="v4-flash-stat-dislikes">
            {"Dislikes: {0}"}
          </Text>
          <Text as="p" className={styles.note}>
            Only you see this number.
          </Text>
        </>
      )}
    </div>
  );
}

function Replies({ id, voice }: FlashProps) {
  const lang = useLang();
  const { clock, zidure } = useAppState();
  const posts = useApp(() => zidure.posts.of(voice));
  // The filter makes a new array, so sorting it in place leaves the store's own list untouched.
  // The newest reply comes first.
  const replies = posts
    .filter(({ parent, removed }) => parent === id && !removed)
    .sort((one, other) => other.created - one.created);
  if (replies.length === 0)
    return (
      <Text as="p" className={styles.none}>
        No replies yet
      </Text>
    );
  return (
    <div className={styles.replies} data-scrolls>
      <RowsInSight name="Replied" items={replies} keyOf={({ id }) => id}>
        {({ body, created, id, voice }) => (
          <div className={styles.reply} data-testid={`v4-flash-replier-${id}`}>
            {voice ? (
              <VoiceAvatar id={voice.id} pav={voice.pav} avatar={voice.avatar} size={36} />
            ) : (
              <Icon name="personOutline" size={36} />
            )}
            <div>
              <Text as="strong" verbatim={voice !== undefined}>
                {voice ? VoiceRef.display(voice) : "Someone"}
              </Text>
              <Text as="p" verbatim dir="auto">
                {body}
              </Text>
            </div>
            <Text verbatim>{v4Ago(created, clock.now(), lang)}</Text>
          </div>
        )}
      </RowsInSight>
    </div>
  );
}
