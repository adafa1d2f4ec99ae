/*
 * Shows a sheet with what is known of a media item and lets the user forward, share or copy it.
 * The rows come in two steps: those from the message at once, those measured from the file when
 * they are ready. One text is built from the rows in sight, and all three buttons use it.
 * Forwarding happens outside the sheet: it closes with the text as its result, and `showMediaInfo`
 * then opens the picker. Sharing and copying leave the sheet open.
 */
import { useEffect } from "react";
import type { PageProps } from "#core/pages.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { showForwardPickerMulti } from "#features/sharing/forwarding/show-forward-picker.ts";
import { type Conversation, isGone } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { useRead } from "#ui/use-read.ts";
import { shareSealedMedia, tell } from "../saving/media-actions.ts";
import { type InfoRow, mediaInfoRows, mediaInfoShareScope, mediaInfoText, shareNote } from "./info-rows.ts";
import { canBeMeasured, measuredRows } from "./measure.ts";
import styles from "./media-info.module.css";

interface MediaInfoProps {
  message: Message;
  convo: Conversation | undefined;
}

export async function showMediaInfo(here: Place, message: Message, convo?: Conversation): Promise<void> {
  const extraText = await showVelmuraSheet<MediaInfoProps, string>(
    here,
    MediaInfoBody,
    { message, convo },
    { title: "Media info" },
  );
  // Closed without Forward, the sheet has no result and nothing more happens.
  if (extraText === undefined) return;
  // Asked only now, after the sheet has closed, since the file may have come or gone meanwhile.
  // With no sources, the picker gets the info text alone.
  const sources = mediaInfoShareScope(here.app, message).forward
    ? [{ conversation: convo, messages: [message] }]
    : [];
  await attempt(here, () => showForwardPickerMulti(here, sources, { extraText }));
}

/** Closes with its text when that is to be forwarded. */
function MediaInfoBody({ message, convo, close }: MediaInfoProps & PageProps<string>) {
  const here = usePlace();
  const { app } = here;
  const { sealedSize, measured } = useMeasures(message);
  // The rows are new objects each time, so the sheet follows their text.
  useApp((app) => mediaInfoRows(app, message, convo).join());
  // Measured rows go last, so the ones already on the sheet keep their place when these arrive.
  const rows = [...mediaInfoRows(app, message, convo, sealedSize), ...(measured ?? [])];
  // Built on each render from the same rows that are shown. Pressing a button before measuring
  // ends therefore passes on the shorter text.
  const text = mediaInfoText(rows, app.program.lang);
  const note = useApp((app) => shareNote(app, message));

  // Without a chat, only the message's own deletion can be checked.
  const gone = useApp(() => (convo ? isGone(convo, message) : message.deleted));
  useEffect(() => {
    // Closes without a text, so a message that vanishes is not taken for one to forward.
    if (gone) close();
  }, [gone, close]);

  const share = useAction(() => shareInfo(here, message, text));
  const copy = useAction(async () => {
    // Awaited, so that success is only told once the copying has worked.
    await app.program.platform.desk.copy(text);
    tell(here, "Media info copied", "success");
  });

  return (
    <div className={styles.body}>
      <dl className={styles.rows}>
        {rows.map(([label, value]) => (
          <div key={label}>
            <Text as="dt" verbatim>
              {label}
            </Text>
            <Text as="dd" verbatim>
              {value}
            </Text>
          </div>
        ))}
      </dl>
      {!measured && (
        <Text as="p" role="status" className={styles.measuring}>
          Measuring…
        </Text>
      )}
      <div className={styles.end}>
        {note && (
          <Text as="p" className={styles.note} data-testid="media-info-share-note">
            {note}
          </Text>
        )}
        <VelmuraButtonBar fullWidth>
          <VelmuraButton
            label="Forward"
            icon="forward"
            onPressed={() => close(text)}
            testId="media-info-share-in"
          />
          <VelmuraButton
            label="Share"
            icon="share"
            kind="secondary"
            busy={share.busy}
            onPressed={share.run}
            testId="media-info-share-out"
          />
          <VelmuraButton
            label="Copy info"
            icon="contentCopy"
            kind="secondary"
            onPressed={copy.run}
            testId="media-info-copy"
          />
        </VelmuraButtonBar>
      </div>
    </div>
  );
}

/** `measured` is undefined for as long as that takes. What can't be measured is left out. */
function useMeasures(message: Message): { sealedSize: number; measured: InfoRow[] | undefined } {
  const app = useAppState();
  // Undefined until the file is here. When a download finishes, the path appears and the size on
  // the disk is read then.
  const path = useApp(({ media }) => (media.files.isLocal(message) ? message.mediaPath : undefined));
  const facts = useRead(async () => (path ? app.program.platform.files.stat(path) : undefined), [app, path]);
  // Also a dependency of the read below, so measuring starts once the file has arrived.
  const isMeasured = canBeMeasured(app, message);
  const rows = useRead(
    async (unwanted) => (isMeasured ? measuredRows(app, message, unwanted) : undefined),
    [app, isMeasured, message],
  );
  // Undefined keeps "Measuring…" on the sheet, so it may last only while a read is under way. An
  // item that can't be measured, or a read that ended without rows, gives an empty list instead.
  // An unknown size is 0, which `mediaInfoRows` takes as not known.
  return {
    sealedSize: facts.value?.size ?? 0,
    measured: isMeasured && rows.busy ? rows.value : (rows.value ?? []),
  };
}

/** Beside a file, and where the computer has no sharing sheet, the info goes as a file of its own. */
async function shareInfo(here: Place, message: Message, text: string): Promise<void> {
  const { can, desk } = here.app.program.platform;
  // The bare text goes out only if there is a sharing sheet and the media itself may not go.
  // Otherwise `shareSealedMedia` gets the message, with the info as an extra text file.
  if (can.share && !mediaInfoShareScope(here.app, message).share)
    await here.app.aside("media_share_fail", desk.share({ text }));
  else
    await shareSealedMedia(here, message, [
      { name: "Media info.txt", type: "text/plain", bytes: utf8(text) },
    ]);
}
