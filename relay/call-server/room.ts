import { ParticipantUpdate, SpeakerInfo, SpeakersChanged } from "@livekit/protocol";
import type { Clock } from "#platform/clock.ts";
import { encoded, type Guest, newId } from "./guest.ts";
import type { MediaAddress } from "./media.ts";
import type { Publication } from "./publication.ts";

const listenEvery = 500;
/** Each goes to everybody. Whoever has changed beside them is described the next time. */
const mostDescribedAtOnce = 10;
/** Of the loudest: about -35 dB. */
const quietest = 0.018;

/** The guests of one call. They see each other's random names and encrypted frames; so does the server. */
export class Room {
  readonly sid = newId("RM");
  readonly guests = new Set<Guest>();
  #speaking = new Set<Guest>();
  readonly #changed = new Set<Guest>();
  readonly #listening;

  constructor(
    readonly name: string,
    readonly clock: Clock,
    private readonly address: MediaAddress,
    private readonly onEmpty: () => void,
  ) {
    this.#listening = clock.every(listenEvery, () => {
      this.#listen();
      for (const guest of [...this.#changed].slice(0, mostDescribedAtOnce)) {
        this.#changed.delete(guest);
        this.describe(guest);
      }
    });
  }

  enter(guest: Guest): void {
    const others = [...this.guests];
    this.guests.add(guest);
    guest.welcome(others);
    this.describe(guest);
  }

  /** A guest has gone. Called also for one who was refused, since the room may have been opened for them. */
  leave(guest: Guest): void {
    if (this.guests.delete(guest)) {
      for (const publication of guest.published.values()) this.withdraw(guest, publication, false);
      this.#tellOthers(guest, new ParticipantUpdate({ participants: [guest.farewell] }));
    }
    if (this.guests.size > 0) return;
    this.#listening.stop();
    this.onEmpty();
  }

  /** Something that a guest publishes has begun to arrive. */
  offer(from: Guest, publication: Publication): void {
    if (!this.guests.has(from)) return;
    this.describe(from);
    for (const guest of this.guests) if (guest !== from) guest.forward(from, publication);
  }

  withdraw(from: Guest, publication: Publication, tells = true): void {
    for (const guest of this.guests) guest.withdraw(publication);
    if (tells) this.describe(from);
  }

  describe(guest: Guest): void {
    if (this.guests.has(guest))
      this.#tellOthers(guest, new ParticipantUpdate({ participants: [guest.info] }));
  }

  /** Describes a guest a little later, however often they have changed until then: each time costs a message to everybody. */
  describeSoon(guest: Guest): void {
    this.#changed.add(guest);
  }

  /** A description names the machine's own address, which callers may know under another. */
  reachable(sdp: string): string {
    const { own, seen } = this.address;
    return own === seen ? sdp : sdp.replaceAll(` ${own} `, ` ${seen} `);
  }

  /** Tells who has begun or ceased to speak, by which clients choose whose cameras they want. */
  #listen(): void {
    const levels = new Map([...this.guests].map((guest) => [guest, guest.takeLevel()]));
    const speaking = new Set([...levels].filter(([, level]) => level > quietest).map(([guest]) => guest));
    const changed = [...levels].filter(([guest]) => speaking.has(guest) !== this.#speaking.has(guest));
    this.#speaking = speaking;
    if (changed.length === 0) return;
    const speakers = changed.map(
      ([guest, level]) => new SpeakerInfo({ sid: guest.sid, level, active: speaking.has(guest) }),
    );
    const told = encoded({ case: "speakersChanged", value: new SpeakersChanged({ speakers }) });
    for (const guest of this.guests) guest.send(told);
  }

  #tellOthers(about: Guest, value: ParticipantUpdate): void {
    const told = encoded({ case: "update", value });
    for (const guest of this.guests) if (guest !== about) guest.send(told);
  }
}
