/*
 * Draws one voice note as a card: an audio row with a button beneath it for what can be done with
 * the message. The table of actions is narrowed by the card preferences and by the message itself,
 * and a click runs the chosen entry through `attempt`, with the current place and the pair of chat
 * and message. Rename and delete first ask in a dialog, so both look at the state of the chat
 * again once the answer is there.
 */
import { useMemo } from "react";
import { whatElseGoes } from "#features/messaging/messages/what-else-goes.tsx";
import type { VoiceCardAction } from "#features/settings/card-prefs.ts";
import { showForwardPicker } from "#features/sharing/forwarding/show-forward-picker.ts";
import { canForward, isSavable, type Message } from "#records/message.ts";
import { withoutBidi } from "#records/without-bidi.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { velmuraPrompt } from "#ui/over/dialogs/prompt.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { CardTint } from "#ui/theme/themed.tsx";
import { SealedAudioRow } from "../audio-row/sealed-audio-row.tsx";
import { messageSource } from "../playing/sources.ts";
import { shareMediaMessage } from "../saving/media-actions.ts";
import type { DataPick } from "./data-index.ts";
import { dateAndTime, sizeOf } from "./item-texts.ts";
import styles from "./item-views.module.css";
import type { ItemViewProps } from "./item-views.tsx";

interface Action {
  readonly key: VoiceCardAction;
  readonly label: string;
  readonly icon: IconName;
  /**
   * Left out, as with delete, the action suits every message: the card then falls back to true.
   */
  readonly allows?: (message: Message) => boolean;
  readonly run: (here: Place, found: DataPick) => unknown;
}

/**
 * The buttons stand in this order, since the card only filters and maps. `rename` and `remove` can
 * be named before their lines because function declarations are hoisted.
 */
const actions: readonly Action[] = [
  {
    key: "rename",
    label: "Rename",
    icon: "driveFileRenameOutline",
    // A reference in a notebook has the name of its source.
    allows: ({ refWire }) => !refWire,
    run: rename,
  },
  {
    key: "forward",
    label: "Forward",
    icon: "forward",
    allows: canForward,
    run: (here, { convo, message }) => showForwardPicker(here, convo, message),
  },
  {
    key: "share",
    label: "Share",
    icon: "share",
    allows: isSavable,
    run: (here, { message }) => shareMediaMessage(here, message),
  },
  { key: "delete", label: "Delete", icon: "deleteOutline", run: remove },
];

export function VoiceCard({ convo, message, tabIndex }: ItemViewProps) {
  const here = usePlace();
  const { app } = here;
  const colour = useApp(({ cardPrefs }) => cardPrefs.colour("voice"));
  // The preference and the message must both agree. With all four keys shown, a message with
  // `refWire` still loses Rename but keeps Delete.
  const offered = useApp(({ cardPrefs }) =>
    actions.filter(({ allows, key }) => cardPrefs.shows(key) && (allows?.(message) ?? true)),
  );
  // Kept until the app or the message object is another one. `renameMedia` sets the new name on
  // the object that it is given, which by itself makes no new source.
  const source = useMemo(() => messageSource(app, message), [app, message]);
  const name = withoutBidi(message.mediaName);
  const size = sizeOf(message);
  // The test ids are built from the labels, as in `voice-act-Rename`, so a changed label changes
  // them too.
  const buttons = offered.map(({ icon, key, label, run }) => (
    <TipButton
      key={key}
      label={label}
      className={styles.action}
      data-testid={`voice-act-${label}`}
      tabIndex={tabIndex}
      onClick={() => attempt(here, () => run(here, { convo, message }))}
    >
      {key === "delete" ? <Icon name={icon} size={20} /> : <GradientIcon name={icon} size={20} />}
    </TipButton>
  ));
  // The row gets its bytes through a callback, which gives undefined for a message without a path
  // or behind a closed lock. An empty size leaves the footnote out.
  return (
    <CardTint tint={colour}>
      <div data-testid={`voice-${message.id}`}>
        <SealedAudioRow
          fullLayout
          actionsBelow
          title={name ? verbatim(name) : "Voice note"}
          source={source}
          sideLabel={verbatim(dateAndTime(message.ts))}
          actions={buttons}
          footnote={
            size && (
              <Text verbatim data-testid="voice-size">
                {size}
              </Text>
            )
          }
          lengthKey={message.id}
          loadBytes={() => app.media.files.mediaBytes(message)}
          cardColor={colour}
        />
      </div>
    </CardTint>
  );
}

async function rename(here: Place, { convo, message }: DataPick): Promise<void> {
  const name = await velmuraPrompt(here, {
    icon: "driveFileRenameOutline",
    title: "Rename voice note",
    hint: "e.g. Directions to the venue",
    initial: message.mediaName ?? "",
    maxLength: 60,
  });
  const { conversations, media } = here.app;
  // The chat may have loaded the message since the card was drawn.
  const loaded = conversations.asItStands(convo, message);
  // An empty answer passes this check, but `renameMedia` trims the name and drops an empty or
  // unchanged one: "  Venue " is kept as "Venue", and blanks alone change nothing. It sets the
  // name on the object passed in, hence the loaded one goes first.
  if (name !== undefined) await media.files.renameMedia(convo, loaded ?? message, name);
}

async function remove(here: Place, { convo, message }: DataPick): Promise<void> {
  const { conversations, messages } = here.app;
  // `whatElseGoes` is awaited while the options are built, so the dialog opens only after it has
  // answered.
  const isSure = await velmuraConfirm(here, {
    icon: "deleteOutline",
    title: "Delete voice note?",
    body: "Removes it from this device only.",
    extra: await whatElseGoes(here, { chat: convo.contact.id, messages: [message] }),
    confirmLabel: "Delete",
    danger: true,
  });
  // The chat itself may have gone while the dialog was open; then there is nothing left to delete
  // from.
  if (isSure && conversations.has(convo)) await messages.deleteForMe(convo, message);
}
