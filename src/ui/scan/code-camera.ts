import type { AppState } from "#core/hall.ts";
import { logError } from "#platform/log-error.ts";
import type { CameraFacts, CodeReader, OpenCamera } from "#platform/platform.ts";
import { largestPicture, pictureFrom } from "#ui/choose-picture.ts";

/** Milliseconds between two looks at the camera's picture. */
const framePause = 200;

/** Why there is no picture, by the name that the browser has for it. */
export interface CameraProblem {
  readonly code: string;
  readonly message: string;
  /** The user, or their browser, has refused the camera. */
  readonly refused: boolean;
}

export interface CodeCameraState {
  readonly camera?: OpenCamera | undefined;
  readonly problem?: CameraProblem | undefined;
  readonly canFlip: boolean;
  readonly torch: boolean;
}

/** The camera of a page that reads codes. It is open only while somebody sees that page. */
export class CodeCamera {
  state: CodeCameraState = { canFlip: false, torch: false };
  #direction: CameraFacts["direction"] = "back";
  #isShown = false;
  /** Counts the openings, so that a camera which comes late is known to be unwanted. */
  #openings = 0;
  #reader: CodeReader | undefined;
  readonly #over = new AbortController();
  readonly #views = new Set<() => void>();

  constructor(private readonly app: AppState) {}

  readonly listen = (draw: () => void): (() => void) => {
    this.#views.add(draw);
    return () => this.#views.delete(draw);
  };

  setShown(isShown: boolean): Promise<void> {
    this.#isShown = isShown;
    return this.open();
  }

  /** Anew, if it is open. */
  async open(): Promise<void> {
    this.#close();
    if (!this.#isShown || this.#over.signal.aborted) return;
    const opening = this.#openings;
    const { cameras } = this.app.program.platform;
    try {
      const facts = { id: "", direction: this.#direction };
      const camera = await cameras.open(facts, "high", () => void this.#lost(opening));
      if (opening !== this.#openings) return camera.close();
      this.#set({ camera, problem: undefined });
      // Only now does a browser name them all.
      this.#set({ canFlip: (await cameras.list()).length > 1 });
    } catch (error) {
      if (opening === this.#openings) this.#fail(error);
    }
  }

  async flip(): Promise<void> {
    this.#direction = this.#direction === "back" ? "front" : "back";
    await this.open();
  }

  async toggleTorch(): Promise<void> {
    const { camera, torch } = this.state;
    if (!camera?.hasTorch) return;
    await camera.setTorch(!torch);
    this.#set({ torch: !torch });
  }

  /** Looks at what the preview shows, again and again, until `signal` fires. */
  async watch(preview: HTMLVideoElement, onText: (text: string) => void, signal: AbortSignal): Promise<void> {
    while (!signal.aborted) {
      await this.app.clock.sleep(framePause);
      const text = signal.aborted ? undefined : await this.#read(preview);
      if (text && !signal.aborted) onText(text);
    }
  }

  /** For a picture that the user gives. Nothing when there is no code in it. */
  async readPicture(file: Blob): Promise<string | undefined> {
    if (file.size > largestPicture) return undefined;
    const bytes = new Uint8Array(await file.arrayBuffer());
    const picture = await pictureFrom(this.app.program.platform, bytes);
    return picture && (await this.#read(picture));
  }

  dispose(): void {
    this.#over.abort();
    this.#close();
    this.#reader?.close();
  }

  async #read(from: Parameters<CodeReader["read"]>[0]): Promise<string | undefined> {
    if (this.#over.signal.aborted) return undefined;
    this.#reader ??= this.app.program.platform.codeReader?.();
    try {
      return (await this.#reader?.read(from)) || undefined;
    } catch (error) {
      if (!this.#over.signal.aborted) logError(this.app.log, "scan_read_fail", error);
      return undefined;
    }
  }

  /** The camera was unplugged, or taken away. */
  #lost(opening: number): void {
    if (opening === this.#openings) this.#fail(new Error("the camera is gone"));
  }

  #fail(error: unknown): void {
    const { name = "Error", message = "" } = error instanceof Error ? error : {};
    const refused = name === "NotAllowedError";
    const code = refused ? "permissionDenied" : name;
    if (code !== this.state.problem?.code) this.app.log("error", "scan_cam_error", { code, msg: message });
    this.#close();
    this.#set({ problem: { code, message, refused } });
  }

  #close(): void {
    this.#openings++;
    this.state.camera?.close();
    this.#set({ camera: undefined, torch: false });
  }

  #set(change: Partial<CodeCameraState>): void {
    this.state = { ...this.state, ...change };
    for (const draw of this.#views) draw();
  }
}
