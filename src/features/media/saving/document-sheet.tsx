/*
 * Shows the sheet of actions for a tapped document and runs the one chosen. showDocumentActions
 * asks the platform about programs, opens DocumentActions, and waits for the action with which it
 * closes. The action runs only after that, through attempt, so the sheet itself neither opens nor
 * saves a file.
 */
import { useEffect } from "react";
import type { PageProps } from "#core/pages.ts";
import { savedName } from "#platform/saved-name.ts";
import { type Conversation, isGone } from "#records/conversation.ts";
import { type Message, mayTakeOut } from "#records/message.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { verbatim } from "#ui/language/lang.ts";
import type { Place } from "#ui/over/place.ts";
import { lastPress } from "#ui/over/popups/last-press.tsx";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import styles from "./document-sheet.module.css";
import { downloadDocumentToDevice, openDocument, openDocumentWith } from "./documents.ts";
import { mediaMimeFor, shortName } from "./outside-names.ts";

const actions = [
  { label: "Open", icon: "description", testId: "doc-open-default", run: openDocument },
  { label: "Open with…", icon: "openInNew", testId: "doc-open", run: openDocumentWith },
  { label: "Download to device", icon: "download", testId: "doc-download", run: downloadDocumentToDevice },
] as const;

type Action = (typeof actions)[number];

interface DocumentProps {
  conversation: Conversation;
  message: Message;
  /** Whether the user can choose a program on this computer. */
  canChoose: boolean;
}

/** What a tap on a document offers. The title is the name that it would be saved under, which can't hide its extension. */
export async function showDocumentActions(
  here: Place,
  conversation: Conversation,
  message: Message,
): Promise<void> {
  // Read before the first await, so that it is still the press that led here.
  const at = lastPress();
  const name = shortName(savedName(message.mediaName ?? ""), 70);
  // Undefined takes "Open with…" off the sheet. An empty list keeps it, and openDocumentWith then
  // calls openWith without the id of a program.
  const openers = await here.app.program.platform.exports.openersOf(mediaMimeFor(message));
  if (here.gone) return;
  const action = await showVelmuraSheet<DocumentProps, Action>(
    here,
    DocumentActions,
    { conversation, message, canChoose: openers !== undefined },
    { title: name ? verbatim(name) : "Document", menu: true, at },
  );
  // A sheet closed without a choice gives no action, and nothing runs.
  if (action) await attempt(here, () => action.run(here, message));
}

function DocumentActions({ canChoose, conversation, message, close }: DocumentProps & PageProps<Action>) {
  const savable = mayTakeOut(message);
  // Followed while the sheet is open: once the message goes, the sheet closes without an action,
  // so none runs on it.
  const gone = useApp(() => isGone(conversation, message));
  useEffect(() => {
    if (gone) close();
  }, [gone, close]);
  const offered = actions.filter(({ run }) => canChoose || run !== openDocumentWith);
  const lines = offered.map((action) => {
    const { icon, label, run, testId } = action;
    // Without permission to save, every line is disabled, but only the download line says why, so
    // the reason appears once.
    const explains = !savable && run === downloadDocumentToDevice;
    return (
      <SheetLine
        key={label}
        icon={icon}
        label={label}
        testId={testId}
        subtitle={explains ? "The sender turned off saving for this" : undefined}
        disabled={!savable}
        onTap={() => close(action)}
      />
    );
  });
  return <div className={styles.lines}>{lines}</div>;
}
