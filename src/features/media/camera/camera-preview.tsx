/*
 * Shows the live stream of an open camera in a video element, mirrored if that camera faces the
 * user.
 */
import { useEffect, useRef } from "react";
import type { OpenCamera } from "#platform/platform.ts";

interface CameraPreviewProps {
  camera: OpenCamera;
  className: string | undefined;
}

/** What a camera sees just now. */
export function CameraPreview({ camera, className }: CameraPreviewProps) {
  const video = useRef<HTMLVideoElement>(null);
  useEffect(() => {
    // `srcObject` is a property, not an attribute, so an effect sets it once the element exists.
    if (video.current) video.current.srcObject = camera.preview as MediaStream;
  }, [camera]);
  const scale = camera.facesUser ? "-1 1" : undefined;
  return (
    <video
      ref={video}
      className={className}
      style={{ scale }}
      autoPlay
      muted
      playsInline
      disablePictureInPicture
    />
  );
}
