// Large, so it comes with the first chart, and holds no more than the charts here need.
import { BarChart, FunnelChart, LineChart, PieChart } from 'echarts/charts'
import { GridComponent, PolarComponent, TooltipComponent } from 'echarts/components'
import { use } from 'echarts/core'
import { LabelLayout } from 'echarts/features'
import { SVGRenderer } from 'echarts/renderers'

use([
  BarChart,
  FunnelChart,
  LineChart,
  PieChart,
  GridComponent,
  PolarComponent,
  TooltipComponent,
  LabelLayout,
  SVGRenderer,
])

export { init } from 'echarts/core'
