/*
 * Works out what can be done with a message, offers it in a modal and carries out the choice. The
 * sheet itself does nothing but close with the row or reaction picked. The action runs afterwards
 * in showActions, which can then still stop if the place or the message has gone.
 */
import type { PageProps } from "#core/pages.ts";
import { isGone } from "#records/conversation.ts";
import { attempt } from "#ui/attempt.ts";
import type { Place } from "#ui/over/place.ts";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import { scrollable } from "#ui/scrollable.ts";
import { Text } from "#ui/text/text.tsx";
import type { Target } from "../../bubble-props.ts";
import { showGone } from "../show-gone.ts";
import { canTell } from "../what-applies.ts";
import styles from "./action-sheet.module.css";
import { messageMenuItems } from "./menu-items.ts";
import { type MenuRow, menuRowsFor } from "./menu-rows.ts";
import { type Reaction, ReactionRow, react } from "./reaction-row.tsx";

/**
 * A row is an object, a reaction a string or a symbol. The typeof test in showActions relies on
 * that.
 */
type Choice = MenuRow | Reaction;

/** Fixed when the menu opens, so that no row moves away under the pointer. */
interface Offer {
  rows: readonly MenuRow[];
  reactions: boolean;
  /** The user has switched off all that it could offer. */
  allOff: boolean;
}

/** Opens the menu of a message, and does what is chosen there. */
export async function showActions(here: Place, target: Target): Promise<void> {
  const { settings } = here.app;
  const { conversation, message } = target;
  if (message.deleted) return;
  const rows = menuRowsFor(here.app, target);
  // Reactions are no row of the menu, so menuRowsFor doesn't cover them, and both their switch and
  // canTell are asked here.
  const reactions = settings.menuShows("react") && canTell(here.app, conversation);
  const isEmpty = rows.length === 0 && !reactions;
  // The second half matters when Resend applies while every switch is off: the menu isn't empty
  // then, yet the note still appears above that row.
  const allOff = isEmpty || !messageMenuItems.some(({ key }) => settings.menuShows(key));
  const offer = { rows, reactions, allOff };
  const choice = await showVelmuraModal<Offer, Choice>(here, ActionSheet, offer, {
    menu: true,
    name: "Message menu",
  });
  // Undefined means that the menu was closed without a choice.
  if (choice === undefined || here.gone) return;
  // The offer was fixed at opening, so it can't tell that the message has gone since.
  if (isGone(conversation, message)) return showGone(here);
  await attempt(here, () =>
    typeof choice === "object" ? choice.run(here, target) : react(here, target, choice),
  );
}

function ActionSheet({ rows, reactions, allOff, close }: Offer & PageProps<Choice>) {
  return (
    <div ref={scrollable} className={styles.sheet} data-testid="message-menu">
      {allOff && (
        <Text as="p" className={styles.note} data-testid="menu-all-off">
          Every item of this menu is switched off in Settings → Experience → Message actions → Message menu.
        </Text>
      )}
      {reactions && <ReactionRow size={26} onPick={close} />}
      {reactions && rows.length > 0 && <hr />}
      {rows.map((row) => (
        <SheetLine
          key={row.key}
          icon={row.icon}
          label={row.label}
          danger={row.danger}
          dense
          onTap={() => close(row)}
        />
      ))}
    </div>
  );
}
