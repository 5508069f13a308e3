/*
 * A weak draw_chart that draws nothing and yields to a strong one at linking.
 */
#include "kx_trace.h"
#include "rbe/graphs/rbe_chart.h"

[[gnu::weak]] void rbe::draw_chart(Object&, RbColumn, const WsPainter&, const WsRect&) {
    KX_NOT_BUILT_SILENT("the charts of Rowboards");
}
