import { useState } from "react";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { useRead } from "#ui/use-read.ts";
import { compactCount } from "../../elements/posts/compact-count.ts";
import type { FollowCounts } from "../follow-lists.ts";
import styles from "./following.module.css";
import { openV4Follows } from "./open-follows.ts";

interface V4FollowCountsProps {
  voice: Pick<PublicEcho, "id" | "handle">;
  /** The user's own, which they may look at in any case. */
  mine?: boolean;
}

/** How many follow an @handle, and how many it follows. */
export function V4FollowCounts({ voice, mine = false }: V4FollowCountsProps) {
  const app = useAppState();
  const here = usePlace();
  const lang = useLang();
  const { handle, id } = voice;
  const [looks, setLooks] = useState(0);
  // The service has just been told of a follow of the user's.
  const told = useApp(({ zidure: { v4 } }) => (mine ? v4.followSent.size : v4.followSent.has(id)));
  // biome-ignore lint/correctness/useExhaustiveDependencies: the counts change with it, and are asked for with each new record
  const { value: counts } = useRead<FollowCounts>(
    async (_, before) => (await app.zidure.followLists.followCounts(id)) ?? before,
    [app, id, looks, told, voice],
  );

  const open = useAction(async (tab: 0 | 1) => {
    await openV4Follows(here, { voice: { handle, id }, mine, tab });
    setLooks((looks) => looks + 1);
  });
  const isOpen = mine || !counts || counts.public;
  const item = (tab: 0 | 1, name: string, count: number | undefined, label: string) => (
    <button
      type="button"
      className={styles.count}
      disabled={!isOpen}
      data-testid={`v4-follow-count-${name}`}
      onClick={() => open.run(tab)}
    >
      <Text verbatim as="strong">
        {count === undefined ? "–" : compactCount(count)}
      </Text>{" "}
      <Text verbatim>{label}</Text>
    </button>
  );
  return (
    <div className={styles.counts} data-testid={mine ? "v4-profile-follows" : `v4-visitor-follows-${id}`}>
      {item(0, "followers", counts?.followers, lang.plural(counts?.followers ?? 0, "follower", "followers"))}
      {item(1, "following", counts?.following, lang.tx("following"))}
      {counts && !counts.public && <Icon name="lock" size={14} label={lang.tx("These lists are private")} />}
    </div>
  );
}
