/** What a detector finds of a drawn face in a picture of 320 × 320. For tests, which need no photo of anybody. */
export function drawnFace() {
  const arc = (x: number, y: number, wide: number, high: number, from: number, to: number, count: number) =>
    Array.from({ length: count }, (_, index) => {
      const turn = ((from + ((to - from) * index) / (count - 1)) * Math.PI) / 180;
      return [x + wide * Math.cos(turn), y + high * Math.sin(turn)];
    }).flat();
  return {
    engine: "mlkit",
    face: arc(160, 160, 90, 120, -90, 260, 36),
    leftEye: arc(120, 140, 18, 8, -180, 160, 16),
    rightEye: arc(200, 140, 18, 8, -180, 160, 16),
    leftEyebrowTop: [98, 118, 120, 110, 142, 118],
    rightEyebrowTop: [178, 118, 200, 110, 222, 118],
    upperLipTop: arc(160, 220, 34, 12, 180, 360, 11),
    lowerLipBottom: arc(160, 220, 34, 16, 180, 0, 9),
    upperLipBottom: arc(160, 220, 26, 3, 180, 360, 9),
    lowerLipTop: arc(160, 220, 26, 5, 180, 0, 9),
    noseBridge: [160, 135, 160, 180],
    noseBottom: [145, 190, 160, 194, 175, 190],
  };
}
