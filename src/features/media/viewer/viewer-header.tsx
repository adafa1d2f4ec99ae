/*
 * Draws the bar of a media viewer and turns presses on it, or a right click in the window, into
 * actions on the message shown. The header takes its place once and hands it to the buttons, which
 * open a popup menu, wait for a choice and run it with that place and the message. The verbs of
 * the main menu are computed once to decide whether its button shows, and again when it opens.
 * Without a message only the counter, if given, and the close button remain.
 */
import { useEffect, useEffectEvent, useState } from "react";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { TipButton, type TipButtonProps } from "#ui/over/notices/tip-button.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { lastPress, type Press } from "#ui/over/popups/last-press.tsx";
import { useMenu } from "#ui/over/popups/popup-menu.tsx";
import { SheetCloseButton } from "#ui/over/sheets/corner-close.tsx";
import { useInReach } from "#ui/reach.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { avatarVerbs, canUseAsAvatar } from "../cropping/photo-as-avatar.tsx";
import { showMediaInfo } from "./media-info.tsx";
import { type Deleting, mediaMenuVerbs } from "./menu-verbs.ts";
import styles from "./viewer-header.module.css";

interface MediaViewerHeaderProps extends Deleting {
  /** Without one, and for one that is view-once, there are no actions. */
  message?: Message | undefined;
  convo?: Conversation | undefined;
  /** "3/12" */
  counter?: string | undefined;
}

/** The black bar at the top of every viewer. Its last button closes the page. */
export function MediaViewerHeader({ message, convo, counter, ...deleting }: MediaViewerHeaderProps) {
  const here = usePlace();
  return (
    <div className={styles.header}>
      {message && <MediaViewerMenu here={here} message={message} convo={convo} {...deleting} />}
      {message && <MediaAvatarButton here={here} message={message} convo={convo} />}
      {message && !message.viewOnce && (
        <MediaActionIcon
          icon="infoOutlined"
          label="Media info"
          onClick={() => showMediaInfo(here, message, convo)}
        />
      )}
      <span className={styles.gap} />
      {counter && (
        <Text verbatim role="status" className={styles.counter} data-testid="pager-counter">
          {counter}
        </Text>
      )}
      <SheetCloseButton />
    </div>
  );
}

/** `here` is the header's: this button goes with a deleted item, before the user has been told that it can be undone. */
function MediaViewerMenu({
  here,
  message,
  convo,
  ...deleting
}: { here: Place; message: Message; convo: Conversation | undefined } & Deleting) {
  const openMenu = useMenu();
  // A count and not a flag: with two actions under way it goes 2, 1, 0, and the ring stays until
  // the second has ended.
  const [running, setRunning] = useState(0);
  const hasVerbs = useApp(() => mediaMenuVerbs(message, convo, deleting).length > 0);

  // Serves both the button and the right click, which differ only in where the menu is anchored.
  async function open(at: HTMLElement | Press): Promise<void> {
    const run = await openMenu(at, {
      name: "Media actions",
      entries: mediaMenuVerbs(message, convo, deleting),
    });
    // The menu was closed without a choice, so there is nothing to run or to count.
    if (!run) return;
    setRunning((count) => count + 1);
    await attempt(here, () => run(here, message));
    setRunning((count) => count - 1);
  }

  const inReach = useInReach();
  // As an effect event it reads the current message and verbs on each click, so the listener
  // needn't be registered again when they change.
  const asked = useEffectEvent((click: MouseEvent) => {
    // The browser's own menu would save also what may not be kept.
    click.preventDefault();
    // If no press is known, there is nowhere to open the menu and nothing opens, though the
    // browser's own has already been held back.
    const at = lastPress();
    if (hasVerbs && at) void open(at);
  });
  // A right click anywhere on the page means what is shown there.
  useEffect(() => {
    // Out of reach, this page sets no listener and leaves the right click alone.
    if (!inReach) return;
    const over = new AbortController();
    window.addEventListener("contextmenu", (click) => asked(click), { signal: over.signal });
    // Aborting the signal removes the listener, on leaving the page as well as on losing reach.
    return () => over.abort();
  }, [inReach]);

  // Without verbs the button is absent, but the component stays mounted with its listener. For a
  // view-once message that still keeps the browser's menu away.
  return (
    hasVerbs && (
      <MediaActionIcon
        icon="moreVert"
        label="Media actions"
        aria-haspopup="menu"
        busy={running > 0}
        onClick={({ currentTarget }) => open(currentTarget)}
      />
    )
  );
}

function MediaAvatarButton({
  here,
  message,
  convo,
}: {
  here: Place;
  message: Message;
  convo: Conversation | undefined;
}) {
  const openMenu = useMenu();
  const isOffered = useApp(() => canUseAsAvatar(message));
  const choose = useAction(async (button: HTMLElement) => {
    const run = await openMenu(button, { name: "Set as avatar", entries: avatarVerbs(here.app) });
    // Awaited inside the action, which therefore lasts until the chosen verb is done and not just
    // until the menu closes. Without a choice `run` is undefined and nothing happens.
    await run?.(here, message, convo);
  });
  return (
    isOffered && (
      <MediaActionIcon
        icon="portrait"
        label="Set as avatar"
        aria-haspopup="menu"
        onClick={({ currentTarget }) => choose.run(currentTarget)}
      />
    )
  );
}

/** A round button on a viewer's black. */
function MediaActionIcon({
  icon,
  busy = false,
  ...button
}: { icon: IconName; busy?: boolean } & TipButtonProps) {
  // `busy` only lays a ring over the icon. It doesn't disable the button, so another action can be
  // started meanwhile.
  return (
    <TipButton className={styles.disc} {...button}>
      <Icon name={icon} size={22} />
      {busy && (
        <span className={styles.busy}>
          <ProgressRing size={38} stroke={2} />
        </span>
      )}
    </TipButton>
  );
}
