/*
 * Gives the user the numbers of their own Vazad and the ways onwards: its stats, all Flashbacks,
 * taking it down or adding another. The numbers come from the Flash that the viewer hands in. A
 * reload here replaces the loaded list in VoiceFlashes, the viewer finds the new record there, and
 * the fresh counts arrive as a new prop.
 */
import { useApp } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { useFresh } from "../../elements/pages/use-fresh.ts";
import styles from "./flash-viewer.module.css";
import type { FooterProps } from "./reader-footer.tsx";

/** Below one of the user's own: how it does, and what they can do about their Flashes. */
export function MyFooter({ flash, whileStanding }: FooterProps) {
  const here = usePlace();
  const lang = useLang();
  const { flashWays, flashes } = here.app.zidure;
  const { body, id, voice } = flash;
  const { amp, reverbs, views } = useApp(() => ({
    amp: flash.amp,
    reverbs: flash.reverbs,
    views: flash.views,
  }));
  // Hands back no refusal: loadFlashes deals with its own errors, and the old counts stay when it
  // fails.
  useFresh(async () => void (await flashes.reloadFlashes()));
  const stats = useAction(() => flashWays.showFlashStats(here, voice.id, id, body));
  const lookBack = useAction(() => flashWays.openFlashbacks(here));
  const add = useAction(() => flashWays.addFlash(here));
  // Asks first, then takes the Vazad down. On success there is nothing left to do here, as
  // flashes.takeDown itself drops it from the loaded list and starts a reload.
  async function takeDownIfSure(): Promise<void> {
    const isSure = await velmuraConfirm(here, {
      icon: "visibilityOff",
      title: "Take this Vazad down?",
      body: "It comes down for everyone now; your Flashbacks keep it, with its numbers.",
      confirmLabel: "Take it down",
      danger: true,
    });
    if (!isSure) return;
    // Gives a text when it was refused and undefined when it worked. A refused Vazad stays in the
    // list.
    const refusal = await flashes.takeDown(id);
    // Whoever has closed it meanwhile takes it for done.
    if (refusal) showVelmuraSnack(here, refusal, { kind: "error" });
  }
  // The question and the request both run inside whileStanding. Otherwise the timer could turn to
  // the next Vazad while the user is still deciding about this one.
  const takeDown = useAction(() => whileStanding(takeDownIfSure));
  return (
    <div className={styles.footer} data-testid="v4-flash-footer">
      <button type="button" className={styles.counts} data-testid="v4-flash-stats" onClick={stats.run}>
        <Icon name="visibility" size={18} label={lang.tx("Viewed")} />
        <Text verbatim>{String(views)}</Text>
        <Icon name="favorite" size={18} label={lang.tx("Liked")} />
        <Text verbatim>{String(amp)}</Text>
        <Icon name="chatBubble" size={18} label={lang.tx("Replied")} />
        <Text verbatim>{String(reverbs)}</Text>
      </button>
      <IconButton
        icon="history"
        size={24}
        label="My Flashbacks"
        data-testid="v4-flash-flashbacks"
        onClick={lookBack.run}
      />
      <IconButton
        icon="visibilityOff"
        size={24}
        label="Take this Vazad down"
        data-testid="v4-flash-unflash"
        onClick={takeDown.run}
      />
      <IconButton icon="add" size={24} label="Add a Vazad" data-testid="v4-flash-add" onClick={add.run} />
    </div>
  );
}
