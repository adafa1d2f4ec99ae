/*
 * Draws a notice with an icon, a title and a text, then the browser's reason and a settings button
 * where the props ask for them. `refused` is read from the prop alone, so a `problem` that says
 * refused brings no settings button by itself. A problem with an empty message shows just its
 * code, without the dot between them.
 */
import { VelmuraButton } from "../elements/buttons/buttons.tsx";
import { Icon } from "../elements/icons/icon.tsx";
import { usePlace } from "../over/place-scope.tsx";
import { siteSettingsAction } from "../site-settings.ts";
import { Text } from "../text/text.tsx";
import type { CameraProblem } from "./code-camera.ts";
import styles from "./scanner.module.css";

interface CameraProblemViewProps {
  title: string;
  text: string;
  /** With it, the browser's own reason is shown as well. */
  problem?: CameraProblem;
  /** The user can allow it again. */
  refused?: boolean;
}

/** Stands where the camera's picture would be. */
export function CameraProblemView({ title, text, problem, refused }: CameraProblemViewProps) {
  // `leave` may be absent, and then Back does nothing.
  const { app, leave } = usePlace();
  return (
    <div className={styles.unavailable} role="status">
      <Icon name="noPhotography" size={48} />
      <Text as="h2">{title}</Text>
      <Text as="p">{text}</Text>
      {problem && (
        <Text as="span" slots={[[problem.code, problem.message].filter(Boolean).join(" · ")]}>
          {"reason: {0}"}
        </Text>
      )}
      {refused && <VelmuraButton label="Open Settings" onPressed={siteSettingsAction(app).run} />}
      <VelmuraButton label="Back" kind="secondary" onPressed={() => leave?.()} />
    </div>
  );
}
