import { handOver } from "#features/media/saving/media-actions.ts";
import { ensureWords } from "#features/security/words/open-type-words.ts";
import type { Conversation } from "#records/conversation.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { type Choice, showChoices } from "#ui/over/sheets/choice-sheet.tsx";

type ExportForm = "txt" | "enc";

const choices: Choice<ExportForm>[] = [
  {
    value: "txt",
    icon: "description",
    label: "Readable transcript (.txt)",
    subtitle: "Plain text you can read anywhere",
  },
  {
    value: "enc",
    icon: "lock",
    label: "Encrypted archive (.velmura)",
    subtitle: [
      "{0} · {1}",
      ["Without photos and other files"],
      ["Restore later via Settings → Back-Up & Storage → Back-up & Restore"],
    ],
  },
];

const forms = {
  txt: { write: "exportChatTranscript", type: "text/plain" },
  enc: { write: "exportChatArchive", type: "application/octet-stream" },
} as const;

/** Asks in which form the user wants to take a chat along. */
export async function showExportChooser(here: Place, conversation: Conversation): Promise<void> {
  const form = await showChoices(here, { title: "Export chat", choices });
  if (form) await exportChat(here, conversation, form);
}

/** Hands the chat over as a file, and keeps no copy of it. */
export async function exportChat(here: Place, conversation: Conversation, form: ExportForm): Promise<void> {
  const { chatExport, program, storage } = here.app;
  const { files } = program.platform;
  const { write, type } = forms[form];
  if (form === "enc" && !(await ensureWords(here))) return;
  const failed = () => showVelmuraSnack(here, "Could not export this chat.", { kind: "error" });
  const path = await chatExport[write](conversation);
  if (!path) return failed();
  // No copy stays on the disk while the system's sheet is open, which may be for hours and behind the lock.
  const bytes = await files.read(path).finally(() => storage.disposeTmp(path));
  // The lock may have come down meanwhile.
  if (here.gone) return failed();
  await handOver(here, [{ name: path.slice(path.lastIndexOf("/") + 1), type, bytes }]);
}
