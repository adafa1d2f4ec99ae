/*
 * Connects file messages and voice notes to the cards that draw them. Each body gathers what its
 * card shows and decides what a tap does: fetch the media, or act on what is already here.
 */
import { VoiceNote } from "#features/media/playing/voice-note.tsx";
import { showDocumentActions } from "#features/media/saving/document-sheet.tsx";
import { openDocument } from "#features/media/saving/documents.ts";
import { isExpired } from "#records/relay-retention.ts";
import { useApp } from "#ui/app-scope.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { formatTime } from "#ui/language/time-labels.ts";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { useChatPlace } from "../../visit-scope.tsx";
import { MessageStatusIcon } from "../message-status-icon.tsx";
import { FileCard } from "./file-card.tsx";
import { fetchMedia } from "./open-media.ts";
import type { Item } from "./tiles.tsx";

export function FileBody({ conversation, message }: Item) {
  const here = useChatPlace();
  const { progress, state } = useApp(({ media }) => ({
    state: media.downloads.stateOf(message),
    progress: media.transfers.progressOf(message),
  }));
  const open = useAction(() => showDocumentActions(here, conversation, message));
  const fetchIt = () => fetchMedia(here, conversation, message);
  // Only a local file opens the document actions. The other states fetch, and for `gone` that
  // means another try. While the file is coming there is no handler, so `FileCard` draws a plain
  // box and not a button, and a second tap can't start another fetch.
  const onTap = {
    local: () => open.run(),
    held: fetchIt,
    noRoom: fetchIt,
    offered: fetchIt,
    gone: fetchIt,
    coming: undefined,
  }[state];
  return <FileCard message={message} state={state} progress={progress} onTap={onTap} />;
}

/** The card has the time and the status in it, so its bubble has no footer. */
export function VoiceBody({ conversation, message }: Item) {
  const here = useChatPlace();
  const { chatHistory, clock } = here.app;
  const { mine, status } = message;
  const open = useAction(() => openDocument(here, message));
  // Goes into the card instead of below it. The fixed direction keeps the time before the status
  // icon in right-to-left languages too.
  const footer = (
    <span dir="ltr">
      <Text verbatim>{formatTime(chatHistory.orderTime(message), clock.now(), useLang())}</Text>
      {mine && (
        <MessageStatusIcon
          status={status}
          size={13}
          expired={isExpired(conversation, message, clock.now())}
        />
      )}
    </span>
  );
  return (
    <VoiceNote
      message={message}
      footer={footer}
      onRetry={() => fetchMedia(here, conversation, message)}
      onOpen={() => open.run()}
    />
  );
}
