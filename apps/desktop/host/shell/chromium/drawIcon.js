// Answers the program's icon as an X desktop takes it: for each size its width, its height and the colour of each point.
(async () => {
  const image = new Image();
  image.src = '/icon.svg';
  await image.decode();
  return [16, 24, 32, 48, 64, 128, 256].flatMap((size) => {
    const context = new OffscreenCanvas(size, size).getContext('2d');
    context.drawImage(image, 0, 0, size, size);
    const { data } = context.getImageData(0, 0, size, size);
    const colorAt = (_, point) => {
      const [red, green, blue, alpha] = data.subarray(4 * point);
      return ((alpha << 24) | (red << 16) | (green << 8) | blue) >>> 0;
    };
    return [size, size, ...Array.from({ length: size * size }, colorAt)];
  });
})();
