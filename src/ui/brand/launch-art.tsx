/*
 * Its class names are plain strings, since launch.css is imported for its effect and not as a
 * module.
 */
import { Text } from "../text/text.tsx";
import "./launch.css";
import { VelmuraLogo } from "./velmura-logo.tsx";

/** What one sees while Velmura starts. */
export function LaunchArt() {
  return (
    <div className="launch-art">
      <div className="launch-mark">
        <VelmuraLogo size={136} />
      </div>
      <Text verbatim className="launch-name">
        Velmura
      </Text>
    </div>
  );
}
