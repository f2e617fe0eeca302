import { clsx } from 'clsx';
import { Steps, type StepsProps } from '../kit/index.ts';
import './KestSteps.css';

/** The kit's steps in the house look. The steps are given as `items`. */
export function KestSteps({ className, ...props }: StepsProps) {
  return <Steps className={clsx('kestui-steps', className)} {...props} />;
}
