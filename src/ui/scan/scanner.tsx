import { type DragEvent, type ReactNode, useEffect, useEffectEvent, useRef, useState } from "react";
import type { OpenCamera } from "#platform/platform.ts";
import { VelmuraAppBar } from "../app-bar.tsx";
import { useAppState, useSelected } from "../app-scope.tsx";
import { largestPicture } from "../choose-picture.ts";
import { IconButton } from "../elements/buttons/icon-button.tsx";
import { ScanCloseButton } from "../elements/buttons/scan-close-button.tsx";
import { Icon, type IconName } from "../elements/icons/icon.tsx";
import { showVelmuraSnack } from "../over/notices/snacks.ts";
import { usePlace } from "../over/place-scope.tsx";
import { useInReach, useInSight } from "../reach.tsx";
import { Text } from "../text/text.tsx";
import { useAction } from "../use-action.ts";
import { type CameraProblem, CodeCamera } from "./code-camera.ts";
import styles from "./scanner.module.css";
import { useCameraAllowed } from "./use-camera-allowed.tsx";

const pictureKinds = ["image/png", "image/jpeg", "image/webp", ".heic", ".heif"];

interface ScannerProps {
  title: string;
  hint: string;
  /** What a code says, or what the user has pasted. Gives whether it was of any use; if not, the next one is waited for. */
  onText: (text: string) => boolean;
  /** Stands in for the camera's picture. `paste` takes what is on the clipboard. */
  problemView: (problem: CameraProblem, paste: () => void) => ReactNode;
  /** Offers the torch and the other camera, where there are any. */
  controls?: boolean;
  /** Lies above it. Meanwhile, nothing more is read, and there is no way out. */
  children?: ReactNode;
}

/** Reads a code: with the camera, from a picture that is chosen, dropped or pasted, or as a text. */
export function Scanner(props: ScannerProps) {
  const camera = useCodeCamera();
  return camera && <ScannerPage camera={camera} {...props} />;
}

/** A camera that reads codes. It stays open while another window has the focus, and closes when nobody can see it. */
function useCodeCamera(): CodeCamera | undefined {
  const app = useAppState();
  const { front } = app.program.platform;
  const [camera, setCamera] = useState<CodeCamera>();
  const isVisible = useSelected(front.follow, () => front.visible);
  const isShown = useInSight() && isVisible;
  useEffect(() => {
    const made = new CodeCamera(app);
    setCamera(made);
    return () => made.dispose();
  }, [app]);
  useEffect(() => {
    if (camera) app.aside("scan_open_fail", camera.setShown(isShown));
  }, [app, camera, isShown]);
  return camera;
}

function ScannerPage({
  camera,
  title,
  hint,
  onText,
  problemView,
  controls = false,
  children,
}: ScannerProps & { camera: CodeCamera }) {
  const here = usePlace();
  const { desk } = here.app.program.platform;
  const isInReach = useInReach();
  const { camera: open, canFlip, problem, torch } = useSelected(camera.listen, () => camera.state);
  useCameraAllowed(problem?.refused === true, () => here.app.aside("scan_open_fail", camera.open()));

  const give = (text: string | undefined) => {
    if (here.gone) return;
    if (text === undefined || text.trim() === "")
      showVelmuraSnack(here, "There is no code in that picture.", { kind: "error" });
    else if (!onText(text.trim()))
      showVelmuraSnack(here, "That is not the code that is needed here.", { kind: "error" });
  };
  const choose = useAction(async () => {
    const [file] = await desk.chooseFiles({ kinds: pictureKinds });
    if (file) give(await camera.readPicture(file.content));
  });
  const takeFile = useAction(async (file: Blob) => give(await camera.readPicture(file)));
  const paste = useAction(async () => {
    const text = (await desk.paste().catch(() => "")).trim();
    // The path of a copied file is a text too. Only then ask for files, which takes seconds on some systems.
    const mayBeFile = text === "" || /\.\w{3,4}$/.test(text);
    const copied = mayBeFile ? await desk.clipboardFiles().catch(() => undefined) : undefined;
    const [file] = copied?.files ?? [];
    if (file)
      give(file.size > largestPicture ? undefined : await camera.readPicture((await file.open()).content));
    else if (text) give(text);
    else showVelmuraSnack(here, "Nothing to paste.");
  });

  const onPaste = useEffectEvent((event: ClipboardEvent) => {
    const { clipboardData: data } = event;
    if (!data || event.defaultPrevented) return;
    event.preventDefault();
    const [file] = data.files;
    if (file) void takeFile.run(file);
    else give(data.getData("text/plain"));
  });
  useEffect(() => {
    if (!isInReach) return undefined;
    const over = new AbortController();
    document.addEventListener("paste", onPaste, { signal: over.signal });
    return () => over.abort();
  }, [isInReach]);

  function drop(drag: DragEvent): void {
    const [file] = drag.dataTransfer.files;
    drag.preventDefault();
    if (file) void takeFile.run(file);
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: without a pointer, pictures come by a button or by pasting
    <div
      className={styles.page}
      data-testid="scanner"
      onDragOver={(drag) => drag.preventDefault()}
      onDrop={drop}
    >
      <div className={styles.view}>
        {open && <Preview open={open} camera={camera} onText={isInReach ? onText : undefined} />}
        {problem && <div className={styles.problem}>{problemView(problem, paste.run)}</div>}
        {open && <div className={styles.frame} />}
      </div>
      <VelmuraAppBar
        title={title}
        home={false}
        back={false}
        style={{ background: "transparent", color: "white" }}
        actions={
          <>
            {controls && open?.hasTorch && (
              <IconButton
                icon="flashOn"
                label="Torch"
                aria-pressed={torch}
                onClick={() => camera.toggleTorch()}
              />
            )}
            {controls && canFlip && (
              <IconButton icon="cameraswitch" label="Flip camera" onClick={() => camera.flip()} />
            )}
            {!children && <ScanCloseButton />}
          </>
        }
      />
      <footer className={styles.foot}>
        {open && <Text as="p">{hint}</Text>}
        <div className={styles.ways}>
          <Way icon="photoLibrary" label="Choose a picture" busy={choose.busy} onTap={choose.run} />
          <Way icon="contentPaste" label="Paste instead" busy={paste.busy} onTap={paste.run} />
        </div>
      </footer>
      {children}
    </div>
  );
}

interface PreviewProps {
  open: OpenCamera;
  camera: CodeCamera;
  /** None while something lies above the page. */
  onText: ((text: string) => unknown) | undefined;
}

function Preview({ open, camera, onText }: PreviewProps) {
  const { app } = usePlace();
  const video = useRef<HTMLVideoElement>(null);
  const take = useEffectEvent((text: string) => void onText?.(text));
  const reads = onText !== undefined;
  useEffect(() => {
    if (video.current) video.current.srcObject = open.preview as MediaStream;
  }, [open]);
  useEffect(() => {
    if (!reads || !video.current) return undefined;
    const over = new AbortController();
    app.aside("scan_watch_fail", camera.watch(video.current, take, over.signal));
    return () => over.abort();
  }, [app, camera, reads]);
  return <video ref={video} className={styles.preview} autoPlay muted playsInline disablePictureInPicture />;
}

interface WayProps {
  icon: IconName;
  label: string;
  busy: boolean;
  onTap: () => void;
}

function Way({ icon, label, busy, onTap }: WayProps) {
  return (
    <button type="button" className={styles.way} aria-busy={busy} onClick={onTap}>
      <Icon name={icon} size={18} />
      <Text>{label}</Text>
    </button>
  );
}
