/*
 * Asks for consent, has the evidence service write the message and its proof to disk, reads the
 * result into memory and passes it to handOver in one go. What lies on disk is temporary and is
 * disposed of whether the handing over works or fails.
 */
import { handOver } from "#features/media/saving/media-actions.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import type { Target } from "../bubble-props.ts";

const noProof =
  "This message has no proof of who sent it on this device: it arrived before that proof existed, or it was edited.";

/** Hands the user a message with the proof of who sent it. No copy of that stays behind. */
export async function exportEvidence(here: Place, { conversation, message }: Target): Promise<void> {
  const { evidence, program, storage } = here.app;
  const { device, files } = program.platform;
  const body =
    message.mediaKind === "none"
      ? "This saves the message as a file you can give to the police or a court: its words, who sent it to you, and the proof that they did, which only Velmura can check. If an order is made, Velmura can also trace who first sent it. Nothing is sent to Velmura now."
      : `This saves the message and its file for you to give to the police or a court: who sent it to you, and the proof that they did, which only Velmura can check. If its sender did not allow saving it, the file stays on this ${device.word} and the evidence names it by its fingerprint. If an order is made, Velmura can also trace who first sent it. Nothing is sent to Velmura now.`;
  const question = { icon: "gavel", title: "Export as evidence", confirmLabel: "Export", body } as const;
  if (!(await velmuraConfirm(here, question))) return;

  const made = await evidence.exportEvidence(conversation, message);
  // A refusal ends here, before anything is read. The place may have closed during the wait, and
  // then no notice is shown.
  if (made.why) {
    const refusal = made.why === "no_proof" ? noProof : "This message cannot be exported as evidence.";
    if (!here.gone) showVelmuraSnack(here, refusal);
    return;
  }
  // The name is what follows the last slash: "x/a.json" gives "a.json". Without a slash,
  // lastIndexOf gives -1, the slice starts at 0 and the whole path is the name.
  const read = async (path: string, type: string) => ({
    name: path.slice(path.lastIndexOf("/") + 1),
    type,
    bytes: await files.read(path),
  });
  // Reading belongs inside the try too, so that a failed read also leads to the disposal below.
  try {
    const handed = [await read(made.path, "application/json")];
    if (made.file) handed.push(await read(made.file, message.contentType ?? "application/octet-stream"));
    await handOver(here, handed);
  } finally {
    await storage.disposeTmp(made.path);
    await storage.disposeTmp(made.file);
  }
}
