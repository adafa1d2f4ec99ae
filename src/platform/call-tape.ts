import type { RtcTrack } from "./rtc.ts";

/** A recording of the call that this window is in, written into a file while the call goes on. */
export interface CallTape {
  /** Adds pictures from now on, in a silent video of its own. They have the times of the tape, so that the two can be joined. */
  film(path: string, shape: FilmShape): Promise<CallFilm>;
  /** Films what one track shows, for a browser that can't compose pictures. */
  filmTrack(path: string, track: RtcTrack): Promise<CallFilm>;
  /** Nothing that is said after this call gets in. Gives the length in milliseconds, once all is in the file. */
  stop(): Promise<number>;
}

/** A size, or what is to be shown large: a wide picture gets a wide film, and everything else an upright one. */
export type FilmShape = FilmSize | { readonly like: RtcTrack | undefined };

export interface FilmSize {
  readonly width: number;
  readonly height: number;
}

export interface CallFilm {
  /** Takes a picture of the call as it is now. Gives whether anybody is to be seen in it. */
  addCall(call: CallPicture): Promise<boolean>;
  /** Adds a frame that is ready. One of another size is shown whole, on black. */
  addFrame(frame: FilmFrame): Promise<void>;
  /** Nothing that is shown after this call gets in. */
  stop(): Promise<void>;
}

/** The other side fills the picture, with the own camera in its corner. Without a track, there is none of them. */
export interface CallPicture {
  readonly remote: RtcTrack | undefined;
  readonly local: RtcTrack | undefined;
  readonly mirrorLocal: boolean;
}

export interface FilmFrame extends FilmSize {
  readonly rgba: Uint8ClampedArray;
}
