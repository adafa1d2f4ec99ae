import type { ComponentType } from "react";
import { isWritten, preview, previewIsLabel } from "#features/messaging/kinds/message-kinds.ts";
import type { MediaKind, Message } from "#records/message.ts";
import { Icon } from "#ui/elements/icon.tsx";
import { tr } from "#ui/language/tr.ts";
import { Text } from "#ui/text/text.tsx";
import { useChatPlace } from "../visit-scope.tsx";
import { revealAndBurn } from "./actions/view-once.tsx";
import styles from "./bodies.module.css";
import type { BubbleProps } from "./bubble-props.ts";
import { FileCard } from "./file-card.tsx";

/** The view for each kind of content, drawn above the caption. Kinds that aren't listed show their preview text. */
const bodies: Partial<Record<MediaKind, ComponentType<BubbleProps>>> = {
  none: () => null,
  file: (row) =>
    row.message.mediaPath ? <FileCard message={row.message} state="local" /> : <Preview {...row} />,
};

/** More characters than two lines can hold in any window. */
const longestPreview = 1000;

/** Nothing of what it holds may be shown: neither its text, nor its caption, nor the card of its link. */
function isHiddenAsViewOnce({ deleted, mine, viewOnce, viewed }: Message): boolean {
  return deleted || (viewOnce && (viewed || !mine));
}

export function showsText(message: Message): boolean {
  return !isHiddenAsViewOnce(message) && isWritten(message) && message.text.trim() !== "";
}

export function Body(row: BubbleProps) {
  const { message } = row;
  if (message.deleted) return <Text className={styles.quiet}>{tr("msg_deleted")}</Text>;
  if (isHiddenAsViewOnce(message)) return message.viewed ? <Opened /> : <Unopened {...row} />;
  if (row.album) return <Album items={row.album} announced={row.albumCount} />;
  const Kind = bodies[message.mediaKind] ?? Preview;
  return <Kind {...row} />;
}

/** The caption is left out unless `captioned` is set, since the bubble draws its own message's caption below. */
function Preview({ message, captioned = false }: { message: Message; captioned?: boolean }) {
  const text = captioned || !isWritten(message) ? message.text.slice(0, longestPreview) : "";
  const alone = { ...message, text, albumId: undefined };
  return (
    <Text className={styles.preview} verbatim={!previewIsLabel(alone)} maxLines={2}>
      {preview(alone)}
    </Text>
  );
}

/** A line for each item that is here. Others may be on their way, deleted, or further back. */
function Album({ items, announced }: { items: readonly Message[]; announced: number }) {
  return (
    <div className={styles.album}>
      {items.map((item, place) => (
        <Preview key={item.id} message={item} captioned={place > 0} />
      ))}
      {items.length < announced && (
        <Text className={styles.quiet} slots={[items.length, announced]}>
          {"{0} of {1}"}
        </Text>
      )}
    </div>
  );
}

function Unopened(row: BubbleProps) {
  const here = useChatPlace();
  return (
    <button type="button" className={styles.unopened} onClick={() => revealAndBurn(here, row)}>
      <Icon name="localFireDepartment" size={17} />
      <Text>{tr("view_once_tap")}</Text>
    </button>
  );
}

function Opened() {
  return (
    <span className={styles.quiet}>
      <Icon name="checkCircleOutline" size={15} />
      <Text>{tr("view_once_opened")}</Text>
    </span>
  );
}
