/*
 * Lets the user place a picture in a square and closes with the cropped PNG's bytes, or with
 * nothing on Cancel. useCrop holds the picture and the chosen rectangle, which CropArea shares
 * with the button that saves. A crop that fails leaves the screen open and puts a message where
 * the hint was.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { logError } from "#platform/log-error.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useAppState } from "#ui/app-scope.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { CropArea, useCrop } from "./crop-area.tsx";
import styles from "./croppers.module.css";

export interface AvatarCropOptions {
  title?: string;
  /** Shown in a pill above the square. */
  badge?: string;
  /** An upright oval in place of the circle. */
  faceGuide?: boolean;
  /**
   * The default text speaks of a circle, so it doesn't suit a caller that sets faceGuide.
   */
  hint?: string;
  useLabel?: string;
  cancelLabel?: string;
}

/**
 * Each result has this size, however large or small the chosen part of the picture is.
 */
const format = { type: "image/png", quality: 100, size: { width: 512, height: 512 } } as const;

export function AvatarCropScreen({
  bytes,
  title = "Move and scale",
  badge,
  faceGuide = false,
  hint = "Scroll to zoom, drag to position. The circle is how it will appear; the square is what is saved.",
  useLabel = "Use photo",
  cancelLabel = "Cancel",
  close,
}: { bytes: Uint8Array } & AvatarCropOptions & PageProps<Uint8Array>) {
  const { platform } = useAppState().program;
  const crop = useCrop(bytes);
  const { picture, rect } = crop;
  // Nothing sets this back, so the message stays during another attempt. The button still works
  // then, as it depends on rect alone.
  const [hasFailed, setFailed] = useState(false);
  // While this runs, Cancel has no handler, so the screen can't be closed with nothing before the
  // crop closes it with its result.
  const done = useAction(async () => {
    try {
      if (picture && rect) close(await platform.pictures.cropped(picture, rect, format));
    } catch (error) {
      logError(platform.log, "avatar_crop_fail", error);
      setFailed(true);
    }
  });
  // Covers a missing picture as well as a failed crop, since both show the same message.
  const isUseless = hasFailed || !picture;
  return (
    <div className={styles.page} role="dialog" aria-label={useLang().tx(title)}>
      <VelmuraAppBar title={title} home={false} style={{ background: "black", color: "white" }} />
      <div className={styles.middle}>
        {badge && (
          <Text className={styles.badge} data-testid="crop-badge">
            {badge}
          </Text>
        )}
        <CropArea crop={crop} className={styles.square} testId="avatar-crop-area">
          <span className={styles.circle} data-face={faceGuide} />
        </CropArea>
        <Text as="p" className={styles.hint} role="status" data-error={isUseless}>
          {isUseless ? "Could not use that photo — try another one." : hint}
        </Text>
      </div>
      <div className={styles.buttons}>
        <VelmuraButtonBar>
          <VelmuraButton label={useLabel} busy={done.busy} onPressed={rect && done.run} />
          <VelmuraButton
            label={cancelLabel}
            kind="secondary"
            onPressed={done.busy ? undefined : () => close()}
          />
        </VelmuraButtonBar>
      </div>
    </div>
  );
}
