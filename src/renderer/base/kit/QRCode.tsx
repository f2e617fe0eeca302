import { QRCode as KitQRCode } from 'antd';

interface QRCodeProps {
  value: string;
  /** In pixels. */
  size: number;
  level?: 'L' | 'M' | 'Q' | 'H';
}

/** Black on white in every theme: not all cameras read another pair. Listed in the index, it would join the entry. */
export function QRCode({ value, size, level = 'L' }: QRCodeProps) {
  return <KitQRCode type="svg" value={value} size={size} errorLevel={level} color="#000" bgColor="#fff" />;
}
