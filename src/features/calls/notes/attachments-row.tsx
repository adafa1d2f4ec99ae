/*
 * Shows what was shared during a call as one row, which opens a sheet listing the items. The row
 * reads the attachments by the call's id from app state and renders nothing while there are none.
 * Tapping it hands the list over to the sheet, where a tap on an item closes the sheet and opens
 * the chat at that message.
 */
import type { PageProps } from "#core/pages.ts";
import type { CallAttachment } from "#records/calls/call-attachment.ts";
import type { MediaKind } from "#records/message.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { formatTime } from "#ui/language/time-labels.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import { callAttachmentsLabel } from "../log/call-texts.ts";
import styles from "./call-notes.module.css";

/**
 * Kinds that aren't listed here get the icon of a plain file.
 */
const icons: Partial<Record<MediaKind, IconName>> = { image: "image", video: "videocam", voice: "mic" };

/** What was sent during one call, in the list of what calls have left. */
export function CallAttachmentsRow({ name: call, tabIndex }: { name: string; tabIndex: number }) {
  const here = usePlace();
  const lang = useLang();
  const { attachments, time, who } = useApp(({ calls, clock, contacts, conversations }) => {
    const attachments = calls.attachments.all.get(call);
    // The first attachment stands for the whole call here, as its items were sent in one chat. If
    // that chat is gone, the row is titled "A call" instead.
    const chat = conversations.byId(attachments?.[0]?.convo ?? "");
    // Without attachments this is the maximum of nothing, -Infinity, so the time is formatted only
    // when there are some.
    const newest = Math.max(...(attachments ?? []).map(({ ts }) => ts));
    return {
      attachments,
      time: attachments ? formatTime(newest, clock.now(), lang) : "",
      who: chat && contacts.contactDisplay(chat.contact),
    };
  });
  if (!attachments) return null;
  const label = lang.tx(callAttachmentsLabel(attachments.length));
  // The sheet gets the list as it is at the tap. Lists are replaced and not changed in place when
  // more is filed, so an open sheet keeps showing the earlier one.
  const open = () =>
    showVelmuraSheet<AttachmentsProps>(here, Attachments, { attachments }, { title: verbatim(label) });
  return (
    <button
      type="button"
      className={styles.row}
      tabIndex={tabIndex}
      data-testid={`call-attachments-${call}`}
      onClick={() => attempt(here, open)}
    >
      <IconOrb name="attachFile" size={44} />
      <span className={styles.lines}>
        <Text verbatim maxLines={1} className={styles.title}>
          {who ?? lang.tx("A call")}
        </Text>
        <Text slots={[label]} className={styles.text}>
          {"{0} shared during the call"}
        </Text>
        <Text verbatim className={styles.time}>
          {time}
        </Text>
      </span>
      <Icon name="chevronRight" size={20} />
    </button>
  );
}

interface AttachmentsProps {
  attachments: readonly CallAttachment[];
}

/** Each leads to its message. */
function Attachments({ attachments, close }: AttachmentsProps & PageProps) {
  const { clock, conversations, home } = useAppState();
  const lang = useLang();
  const now = clock.now();
  // Newest first. The sorting makes a copy, since this array belongs to the app's state and other
  // code appends to it in its own order.
  return attachments
    .toSorted((a, b) => b.ts - a.ts)
    .map(({ convo, id, kind, mine, name, ts }) => (
      <button
        key={`${convo} ${id}`}
        type="button"
        className={styles.attachment}
        disabled={!conversations.byId(convo)}
        data-testid={`call-attachment-${id}`}
        onClick={() => {
          close();
          // Looked up again at the tap, as the chat may have gone since the button was drawn
          // enabled.
          const chat = conversations.byId(convo);
          if (chat) home.openPane(chat, { jumpToId: id });
        }}
      >
        <Icon name={icons[kind] ?? "insertDriveFile"} size={22} />
        <span className={styles.lines}>
          <Text verbatim={name !== undefined} maxLines={1} className={styles.title}>
            {name ?? "File"}
          </Text>
          <Text verbatim className={styles.time}>
            {`${lang.tx(mine ? "You" : "Them")} · ${formatTime(ts, now, lang)}`}
          </Text>
        </span>
        <Icon name="chevronRight" size={20} />
      </button>
    ));
}
