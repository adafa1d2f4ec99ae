/*
 * Lets the user place a wide frame over a picture and closes with the chosen rectangle, or with
 * nothing on Cancel. No pixels are cut here: whoever opened the screen gets only the rectangle and
 * has to apply it to the picture. CropArea and the Save button work from the same crop state.
 */
import type { PageProps } from "#core/pages.ts";
import type { Rectangle } from "#platform/platform.ts";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { CropArea, useCrop } from "./crop-area.tsx";
import styles from "./croppers.module.css";

export function BannerCropScreen({ bytes, close }: { bytes: Uint8Array } & PageProps<Rectangle>) {
  const crop = useCrop(bytes);
  // These two give three states. Without a picture there is only the alert. With a picture but no
  // rect, the area is already mounted and holds the progress ring. With both, the outline and the
  // ratio appear, and Save gets its handler, so it can't close with an undefined rectangle, which
  // would look like Cancel.
  const { picture, rect } = crop;
  return (
    <div className={styles.page} data-banner role="dialog" aria-label={useLang().tx("Crop image")}>
      <Text as="h1" className={styles.title}>
        Crop image
      </Text>
      <div className={styles.middle}>
        {picture ? (
          <CropArea crop={crop} className={styles.wide} testId="banner-crop-area">
            {rect ? <span className={styles.outline} /> : <ProgressRing size={28} label="Loading…" />}
          </CropArea>
        ) : (
          <Text as="p" className={styles.failure} role="alert">
            Could not open that picture — try another.
          </Text>
        )}
        {rect && (
          <span className={styles.ratio} data-testid="banner-crop-ratio">
            <Icon name="crop" size={16} />
            <Text verbatim>10:3</Text>
          </span>
        )}
      </div>
      <Text as="p" className={styles.hint}>
        Drag to place it, scroll to zoom. What is inside the frame is the banner.
      </Text>
      <div className={styles.buttons}>
        <VelmuraButtonBar>
          <VelmuraButton label="Save" testId="banner-crop-save" onPressed={rect && (() => close(rect))} />
          <VelmuraButton
            label="Cancel"
            kind="secondary"
            testId="banner-crop-cancel"
            onPressed={() => close()}
          />
        </VelmuraButtonBar>
      </div>
    </div>
  );
}
