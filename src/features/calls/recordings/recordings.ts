import { Family } from "#core/family.ts";
import { Serial } from "#core/serial.ts";
import type { CallRecording } from "#records/calls/call-recording.ts";
import { admitPicture, type Picture } from "#records/media/picture.ts";

/** The recorded calls that this device keeps, by the names of their sealed files. */
export class Recordings extends Family {
  readonly #places = new Serial();

  /** The newest first. */
  get names(): string[] {
    const { all } = this.app.rows.recordings;
    const kept = [...all.keys()].filter((name) => this.get(name));
    return kept.sort((a, b) => (all.get(b)?.ts ?? 0) - (all.get(a)?.ts ?? 0));
  }

  get(name: string): CallRecording | undefined {
    const recording = this.app.rows.recordings.get(name);
    return recording?.isGoing ? undefined : recording;
  }

  /** What a kill has kept from being deleted. */
  override storeOpened(): void {
    for (const [name, { isGoing }] of this.app.rows.recordings.all)
      if (isGoing) this.app.aside("rec_delete_fail", this.delete(name));
  }

  /** The name may come from a backup. */
  pathOf(name: string): string {
    return this.app.storage.sealedBlobPath("recordings", name);
  }

  /** Moves a sealed file here. Its name is the time, so two that are sealed at once take turns. */
  place(sealed: string, extension: "mp4" | "m4a"): Promise<{ name: string; ts: number }> {
    return this.#places.run(async () => {
      const { clock, program, storage } = this.app;
      for (let ts = clock.now(); ; ts++) {
        const name = `rec-${ts}.${extension}.enc`;
        if (this.get(name) || (await storage.hasSealed(this.pathOf(name)))) continue;
        await program.platform.files.rename(sealed, this.pathOf(name));
        return { name, ts };
      }
    });
  }

  /** Lists a recording whose file has been sealed. A row that a full disk refuses is written once there is room. */
  async add(name: string, recording: CallRecording): Promise<void> {
    const { rows } = this.app;
    rows.recordings.set(name, recording);
    this.app.changed();
    await this.app.aside("rec_row_unsaved", rows.saved());
  }

  /** An empty label takes the user's own name off it. */
  async rename(name: string, label: string): Promise<void> {
    const { log, rows } = this.app;
    const recording = this.get(name);
    if (!recording) return;
    rows.recordings.set(name, { ...recording, label: label.trim() || undefined });
    this.app.changed();
    await rows.saved();
    log("call", "rec_renamed");
  }

  /** Deletes a recording. Notes that were taken at the call stay. */
  async delete(name: string): Promise<void> {
    const { log, rows, storage } = this.app;
    const recording = rows.recordings.get(name);
    const saved = () => this.app.aside("rec_row_unsaved", rows.saved());
    // First its row says so: without a file it would lead nowhere. A full disk refuses that until the file has made room.
    if (recording) rows.recordings.set(name, { ...recording, isGoing: true });
    this.app.changed();
    await saved();
    for (const one of [name, recording?.thumb?.name]) if (one) await storage.deleteSealed(this.pathOf(one));
    await this.app.calls.transcripts.deleteOf(name);
    rows.deletedRecordings.set(name, true);
    rows.recordings.delete(name);
    await saved();
    log("call", "rec_deleted");
  }

  /** Whoever asks disposes of it with `storage.disposeTmp`. With `toShare` there is none of one that mustn't leave Velmura. */
  async plainCopy(name: string, { toShare = false } = {}): Promise<string | undefined> {
    const recording = this.get(name);
    if (!recording) return undefined;
    if (toShare && recording.noExport) {
      this.app.log("call", "rec_export_refused");
      return undefined;
    }
    return this.app.storage.tmpPlainCopy(this.pathOf(name), recording.key, copyNameOf(recording));
  }

  async thumbOf(name: string): Promise<Picture | undefined> {
    const { thumb } = this.get(name) ?? {};
    const bytes = thumb && (await this.app.storage.readSealed(this.pathOf(thumb.name), thumb.key));
    return admitPicture(bytes, "poster");
  }
}

export function isVideo({ contentType }: CallRecording): boolean {
  return contentType === "video/mp4";
}

/** What players take it for. */
export function typeOf({ contentType }: CallRecording): string {
  return contentType ?? "audio/mp4";
}

function copyNameOf({ contentType }: CallRecording): string {
  if (contentType === "video/mp4") return "call.mp4";
  return contentType === "audio/wav" ? "call.wav" : "call.m4a";
}
