import type { RtcTrack } from "#platform/rtc.ts";
import type { ServerTrackKind } from "#platform/server-link.ts";

type Tracks = Partial<Record<ServerTrackKind, RtcTrack>>;

/** Who is on the call server: by their own word, and by what the server shows of them. */
export class ServerSeats {
  /** What the members have said: their names on the server, in the order in which they came. */
  readonly #names = new Map<string, string>();
  /** Who has said last that a name is theirs, also when they are gone, or have another by now. */
  readonly #claims = new Map<string, string>();
  /** What the server shows. */
  readonly #present = new Set<string>();
  readonly #tracks = new Map<string, Tracks>();

  get members(): string[] {
    return [...this.#names.keys()];
  }

  has(member: string): boolean {
    return this.#names.has(member);
  }

  /** Whether one of these members has said that they are there, and hasn't gone since. */
  holdsAny(members: readonly string[]): boolean {
    return [...this.#present].some((name) => members.includes(this.#claims.get(name) ?? ""));
  }

  /** Somebody is there whose words this device hasn't heard. */
  get hasStranger(): boolean {
    return [...this.#present].some((name) => !this.#claims.has(name));
  }

  /** Whoever says that the name is theirs. Two may do so, and nobody can tell who is right. */
  membersOf(name: string): string[] {
    return this.members.filter((member) => this.#names.get(member) === name);
  }

  /** Whether another member says that they have this one's name. */
  isShared(member: string): boolean {
    const name = this.#names.get(member);
    return name !== undefined && this.membersOf(name).length > 1;
  }

  /** Gives whether it is another name than before. */
  announce(member: string, name: string): boolean {
    this.#claims.set(name, member);
    if (this.#names.get(member) === name) return false;
    this.forget(member);
    this.#names.set(member, name);
    return true;
  }

  /** Gives whether they were there. */
  forget(member: string): boolean {
    if (!this.isShared(member)) this.#tracks.delete(this.#names.get(member) ?? "");
    return this.#names.delete(member);
  }

  come(name: string): void {
    this.#present.add(name);
  }

  go(name: string): void {
    this.#present.delete(name);
    this.#tracks.delete(name);
  }

  setTrack(name: string, kind: ServerTrackKind, track: RtcTrack | undefined): void {
    this.#tracks.set(name, { ...this.#tracks.get(name), [kind]: track });
  }

  /** What comes from a member over the server; nothing of one who isn't there. */
  tracksOf(member: string): Tracks {
    const name = this.#names.get(member) ?? "";
    return (this.#present.has(name) && this.#tracks.get(name)) || {};
  }

  /** The server is gone, but what the members said still holds when it comes back. */
  clearRoom(): void {
    this.#present.clear();
    this.#tracks.clear();
  }

  clear(): void {
    this.clearRoom();
    this.#names.clear();
  }
}
