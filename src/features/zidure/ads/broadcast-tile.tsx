/*
 * Draws one Broadcast in a feed in one of three states: nothing if it is unwanted, a short notice
 * with Undo if it is dampened, or else the labelled post. The state comes from
 * `zidure.broadcasts`, so dampening in the sheet that the tile opens turns this tile into the
 * notice. Views are counted through `OnScreen` and taps when the post is opened.
 */
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { openPublicPost } from "../post-cards/open-post.ts";
import { WaveTile } from "../post-cards/wave-tile.tsx";
import type { Broadcast } from "./broadcast.ts";
import styles from "./broadcast-tile.module.css";
import { OnScreen } from "./on-screen.tsx";
import { showBroadcastSheet } from "./show-sheets.ts";

interface BroadcastTileProps {
  broadcast: Broadcast;
  /** For lists in which the arrows lead from post to post. */
  tabIndex?: number;
}

/** A post that somebody has paid for, and says so. Once the user has dampened it, only that is left. */
export function BroadcastTile({ broadcast, tabIndex }: BroadcastTileProps) {
  const here = usePlace();
  const { broadcasts, likes } = useAppState().zidure;
  const { dampened, off } = useApp(({ zidure }) => ({
    dampened: zidure.broadcasts.broadcastDampened(broadcast.id),
    off: zidure.broadcasts.isUnwanted(broadcast),
  }));
  const { by, card, id } = broadcast;

  const open = useAction(async () => {
    // Counting runs beside the opening, so a slow answer doesn't hold the post back. Opening it
    // again on the same day adds nothing, because `#count` notes each kind and id once a day.
    void broadcasts.broadcastTapped(broadcast);
    await openPublicPost(here, card.echo.id, card.post.id);
  });
  const like = useAction(async () => tellOutcome(here, await likes.amplifyWave(card)));

  // This comes before the check for `dampened`, so a Broadcast that is both leaves no notice and
  // no Undo. Both returns stand below all the hooks, which React needs to be called in the same
  // order on every render.
  if (off) return null;
  if (dampened)
    return (
      <article className={styles.dampened} tabIndex={tabIndex}>
        <Text as="p" data-testid={`broadcast-dampened-${id}`}>
          Dampened. You will not see this Broadcast again on this device.
        </Text>
        <TextButton
          label="Undo"
          onPressed={() => void broadcasts.dampenBroadcast(broadcast, { undo: true })}
          testId={`broadcast-undampen-${id}`}
        />
      </article>
    );
  // Only the live post sits in `OnScreen`, so the notice never counts as a view. After Undo it is
  // mounted afresh and may report again, but the day's `counted` set stops a second count.
  return (
    <OnScreen onSeen={() => void broadcasts.broadcastSeen(broadcast)}>
      <article className={styles.tile} data-testid={`broadcast-${id}`} tabIndex={tabIndex}>
        <div className={styles.head}>
          <Icon name="campaign" size={16} />
          <Text className={styles.label} data-testid={`broadcast-label-${id}`}>
            Broadcast
          </Text>
          <Text verbatim maxLines={1} className={styles.by} data-testid={`broadcast-by-${id}`}>
            {`· ${by}`}
          </Text>
          <IconButton
            icon="moreHoriz"
            label="About this Broadcast"
            data-testid={`broadcast-about-${id}`}
            onClick={() => void showBroadcastSheet(here, broadcast)}
          />
        </div>
        <WaveTile card={card} busy={like.busy} onOpen={open.run} onLike={like.run} />
      </article>
    </OnScreen>
  );
}
