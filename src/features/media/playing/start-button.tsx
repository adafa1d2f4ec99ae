import { Icon } from "#ui/elements/icons/icon.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import type { Player, PlayerState } from "./player.ts";
import styles from "./start-button.module.css";

/** For what plays by itself: the browser may refuse to start a sound without a tap, and a call silences it. */
export function StartButton({ player, state }: { player: Player; state: PlayerState }) {
  const { ended, phase, playing } = state;
  if (phase !== "ready" || playing || ended) return null;
  return (
    <TipButton className={styles.start} label="Play" onClick={() => player.play()}>
      <Icon name="playArrow" size={40} />
    </TipButton>
  );
}
