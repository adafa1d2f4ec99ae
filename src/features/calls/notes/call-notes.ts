import { Family } from "#core/family.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { type CallNote, untitledNote } from "#records/calls/call-note.ts";

interface NewNote extends Pick<CallNote, "call" | "rec"> {
  title: string;
  body: string;
}

/** What the user writes about calls. It stays on this device until they delete it. */
export class CallNotes extends Family {
  /** By their ids, the newest first. */
  get all(): [id: string, note: CallNote][] {
    return [...this.app.rows.callNotes.all].sort(([, a], [, b]) => b.ts - a.ts);
  }

  get(id: string): CallNote | undefined {
    return this.app.rows.callNotes.get(id);
  }

  /** Gives its id. */
  async addCallNote({ body, call, rec, title }: NewNote): Promise<string> {
    const ts = this.app.clock.now();
    const id = `note_${ts * 1000}_${new DataView(randomBytes(4).buffer).getUint32(0)}`;
    await this.#keep(id, { title: title.trim() || untitledNote, body, ts, call, rec });
    this.app.log("call", "note_added");
    return id;
  }

  async updateCallNote(id: string, { body, title }: Pick<NewNote, "body" | "title">): Promise<void> {
    const note = this.get(id);
    if (note) await this.#keep(id, { ...note, title: title.trim() || untitledNote, body });
  }

  async deleteCallNote(id: string): Promise<void> {
    await this.#keep(id, undefined);
    this.app.log("call", "note_deleted");
  }

  /** The id of the newest note of this call. */
  noteForCall(call: string): string | undefined {
    return this.all.find(([, note]) => note.call === call)?.[0];
  }

  notesForRecording(name: string): [id: string, note: CallNote][] {
    const call = this.app.calls.recordings.get(name)?.call;
    return this.all.filter(([, note]) => note.rec === name || (call !== undefined && note.call === call));
  }

  /** The notes that can't be found at any recording. */
  get orphanCallNotes(): [id: string, note: CallNote][] {
    const { all } = this.app.rows.recordings;
    const calls = new Set(Array.from(all.values(), ({ call }) => call));
    return this.all.filter(
      ([, { call, rec }]) => !all.has(rec ?? "") && (call === undefined || !calls.has(call)),
    );
  }

  /** Gives the notes of a call to its recording, but for those that an earlier one has. Gives how many. */
  linkTo(recording: string, call: string): number {
    const free = this.all.filter(([, note]) => note.call === call && note.rec === undefined);
    for (const [id, note] of free) this.app.rows.callNotes.set(id, { ...note, rec: recording });
    this.app.changed();
    return free.length;
  }

  /** Settles when it is on the disk. */
  async #keep(id: string, note: CallNote | undefined): Promise<void> {
    const { rows } = this.app;
    rows.callNotes.set(id, note);
    this.app.changed();
    await rows.saved();
  }
}
