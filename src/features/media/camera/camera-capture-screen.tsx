/*
 * Draws the camera page over a viewfinder object that holds all the state and does the work. The
 * page listens to that state and shows one of three things: the review of what was taken, an
 * error, or the live picture with its controls. Taps go back to the viewfinder, mostly through
 * `attempt`. The page ends through `close`, with what was captured or with nothing.
 */
import { useRef } from "react";
import type { PageProps } from "#core/pages.ts";
import { useSelected } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { PinchArea } from "#ui/gestures/pinch-area.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useCameraAllowed } from "#ui/scan/use-camera-allowed.tsx";
import { siteSettingsAction } from "#ui/site-settings.ts";
import { Text } from "#ui/text/text.tsx";
import { useKeptPage, useNoWayBack, useWayBack } from "#ui/use-way-back.ts";
import styles from "./camera.module.css";
import { CaptureButton, RoundButton } from "./camera-buttons.tsx";
import { flashChoices } from "./camera-choices.ts";
import { CameraPreview } from "./camera-preview.tsx";
import { zoomLabel, zoomSteps } from "./capture-policy.ts";
import { RecPill } from "./rec-pill.tsx";
import type { Captured } from "./review.ts";
import { ReviewScreen } from "./review-screen.tsx";
import { useViewfinder } from "./use-viewfinder.ts";
import type { Viewfinder } from "./viewfinder.ts";

export interface CameraOptions {
  /** Begins with the front camera, and takes smaller photos. */
  faceCard?: boolean;
  /** For what everybody may see: a minute at most, and nothing that can be seen only once. */
  isPublic?: boolean;
  /** Shown above the controls. With it there is no video, and a photo is given at once. It implies `faceCard`. */
  prompt?: string;
}

/**
 * `close` takes the captured item, or nothing when the user leaves without one.
 */
type CameraProps = CameraOptions & PageProps<Captured>;

/**
 * Gets the viewfinder and draws nothing until there is one, so that `Camera` can rely on having it
 * in its hooks.
 */
export function CameraCaptureScreen({ faceCard = false, isPublic = false, prompt, close }: CameraProps) {
  // The prompt is compared with undefined, so even an empty one brings the front camera and the
  // smaller photos.
  const finder = useViewfinder({ faceCard: faceCard || prompt !== undefined, isPublic });
  return finder && <Camera finder={finder} isPublic={isPublic} prompt={prompt} close={close} />;
}

function Camera({
  finder,
  isPublic,
  prompt,
  close,
}: { finder: Viewfinder; isPublic: boolean; prompt: string | undefined } & PageProps<Captured>) {
  const here = usePlace();
  const lang = useLang();
  const page = useRef<HTMLDivElement>(null);
  // The state is picked whole, so any change that the viewfinder announces with a new state
  // redraws the page.
  const { busy, camera, cameras, error, flash, isEnding, recording, refused, review, zoom } = useSelected(
    finder.listen,
    () => finder.state,
  );
  // The camera is begun anew through this hook only in the state of a refusal that has left an
  // error. Other errors leave the user to close the page.
  useCameraAllowed(refused === true && error !== undefined, () => attempt(here, () => finder.beginAnew()));
  // One function both starts and stops, chosen by whether a recording is there at the time of this
  // render.
  const toggleVideo = () => attempt(here, () => (recording ? finder.stopVideo() : finder.startVideo()));
  // During a recording the way back gets `toggleVideo`, which then means stopping the film, so
  // going back ends the recording and doesn't drop the page with it.
  useWayBack(recording !== undefined, toggleVideo);
  // While a film is being finished there is nothing left to stop, so the way back is blocked until
  // that is over.
  useNoWayBack(isEnding);
  // The page is kept for the whole time from the start of a recording until its film is finished,
  // so both states count.
  useKeptPage(recording !== undefined || isEnding);

  // Without a prompt the viewfinder is told the size of the page, or zeros if the page isn't
  // drawn. With one it hands the photo straight to `close`, and no review comes between.
  function takePhoto(): Promise<void> {
    const { clientWidth: width = 0, clientHeight: height = 0 } = page.current ?? {};
    return prompt === undefined ? finder.takePhoto({ width, height }) : finder.takeWholePhoto(close);
  }

  // The review comes before the error, so a problem with the camera can't hide a capture that
  // exists nowhere else. Sending closes the camera with the result. Leaving the review without
  // sending starts the camera again.
  if (review)
    return (
      <ReviewScreen
        isOnlyCopy
        isPublic={isPublic}
        review={review}
        close={(sent) => (sent ? close(sent) : finder.beginAnew())}
      />
    );
  // An error is held back while the viewfinder is busy, so a new attempt shows the live page with
  // its progress ring and not the old message. The button for the settings appears only after a
  // refusal, since other errors aren't cured there.
  if (error && !busy)
    return (
      <div className={styles.page} role="dialog" aria-label={lang.tx("Camera")}>
        <div className={styles.middle}>
          <Icon name="videocamOff" size={48} />
          <Text role="alert">{error}</Text>
          {refused && <VelmuraButton label="Open Settings" onPressed={siteSettingsAction(here.app).run} />}
          <VelmuraButton label="Close" kind="secondary" onPressed={() => close()} />
        </div>
      </div>
    );
  // `aria-disabled` doesn't stop clicks, so the close button tests `recording` and `isEnding`
  // itself before it closes. In the row of controls an empty span takes the place of a missing
  // zoom, video or flash button, so the others keep their places. Zoom needs more than one step to
  // be offered, and switching needs a second camera. A silent film is announced while it is still
  // being recorded, when the user can yet do something about it.
  return (
    <div ref={page} className={styles.page} role="dialog" aria-label={lang.tx("Camera")}>
      <PinchArea
        label="What the camera sees. Zoom with plus and minus."
        className={styles.middle}
        testId="camera-pinch"
        onPinch={({ factor }) => finder.pinch(factor)}
      >
        {camera ? (
          <CameraPreview camera={camera} className={styles.preview} />
        ) : (
          <ProgressRing size={28} stroke={2.5} label="Loading…" />
        )}
      </PinchArea>
      <div className={styles.top}>
        {recording ? <RecPill startedAt={recording.startedAt} longest={recording.longest} /> : <span />}
        <RoundButton
          icon="close"
          label="Close camera"
          aria-disabled={recording !== undefined || isEnding}
          data-testid="camera-close-btn"
          onClick={() => recording || isEnding || close()}
        />
      </div>
      <div className={styles.bottom}>
        {prompt && (
          <Text className={styles.prompt} data-testid="camera-prompt">
            {prompt}
          </Text>
        )}
        {recording?.filming.isSilent && (
          <Text role="alert" className={styles.prompt}>
            This film has no sound. Allow the microphone to record some.
          </Text>
        )}
        <div className={styles.controls}>
          {camera && zoomSteps(camera.zoomRange).length > 1 ? (
            <RoundButton
              label={lang.tx("Zoom {0}", zoomLabel(zoom))}
              data-testid="camera-zoom-btn"
              onClick={() => finder.stepZoom()}
            >
              <Text verbatim>{zoomLabel(zoom)}</Text>
            </RoundButton>
          ) : (
            <span />
          )}
          <CaptureButton
            kind="photo"
            enabled={!!camera && !busy && !recording}
            onTap={() => attempt(here, takePhoto)}
          />
          {prompt === undefined ? (
            <CaptureButton
              kind="video"
              active={!!recording}
              enabled={!!camera && !busy}
              onTap={toggleVideo}
            />
          ) : (
            <span />
          )}
          {camera?.hasTorch ? (
            <RoundButton
              icon={flashChoices[flash].icon}
              label={flashChoices[flash].label}
              data-quick
              data-testid="camera-flash-btn"
              onClick={() => finder.cycleFlash()}
            />
          ) : (
            <span />
          )}
          {cameras.length > 1 && (
            <RoundButton
              icon="cameraswitch"
              label="Switch camera"
              aria-disabled={busy || recording !== undefined}
              data-testid="camera-flip-btn"
              onClick={() => finder.flip()}
            />
          )}
        </div>
      </div>
    </div>
  );
}
