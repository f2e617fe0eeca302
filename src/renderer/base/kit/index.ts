/**
 * The kit of controls. No other folder imports antd. A control joins the chunk of the view that uses it, so listing
 * one here costs nothing.
 */
export type {
  MenuProps,
  ModalProps,
  RefSelectProps,
  SelectProps,
  StepsProps,
  TooltipProps,
} from 'antd';
export {
  Alert,
  AutoComplete,
  Button,
  Checkbox,
  Drawer,
  Image,
  Input,
  InputNumber,
  Modal,
  Popover,
  Radio,
  Slider,
  Steps,
  Switch,
  Tooltip,
} from 'antd';
export { readPrimaryButtonColors } from './config/tokens.ts';
export { type DialogHandle, dialog, notice, toast } from './feedback.ts';
export { Popconfirm } from './Popconfirm.tsx';
export { Select } from './Select.tsx';
